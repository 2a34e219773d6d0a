import { app } from '@runtime'
import { expect, it, vi } from 'vitest'

import { bootConfigService } from './bootConfig'
import { normalizeForComparison } from './fs'
import { getNormalizedExecutablePath } from './userDataLocation'

const system = vi.hoisted(() => ({ name: 'linux' }))
vi.mock('./platform', async (load) => ({
  ...(await load<object>()),
  get isLinux() {
    return system.name === 'linux'
  },
  get isMac() {
    return system.name === 'macOS'
  },
}))

it.each([
  ['linux', 'in another letter case', '/Users/Ann', '/users/ann', false],
  ['Windows', 'in another letter case', '/Users/Ann', '/users/ann', true],
  ['macOS', 'in another letter case', '/Users/Ann', '/users/ann', true],
  ['macOS', 'with its accents stored apart', '/Users/Zo\u00EB', '/Users/Zoe\u0308', true],
  ['Windows', 'with its accents stored apart', '/Users/Zo\u00EB', '/Users/Zoe\u0308', false],
])('on %s a path %s: %s and %s are the same: %s', (name, _difference, one, other, expected) => {
  system.name = name
  expect(normalizeForComparison(one) === normalizeForComparison(other)).toBe(expected)
})

it('knows an installation by the entry that it has, however its path was typed this time', () => {
  system.name = 'Windows'
  vi.spyOn(bootConfigService, 'get').mockReturnValue({ '/Apps/Node.exe': '/moved' })
  app.setPath('exe', '/apps/node.exe')
  expect(getNormalizedExecutablePath()).toBe('/Apps/Node.exe')
  app.setPath('exe', '/apps/other.exe')
  expect(getNormalizedExecutablePath()).toBe('/apps/other.exe')
})

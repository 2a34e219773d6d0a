import { expect, it } from 'vitest'

import { toUnpackedName } from './unpackedName'

it.each([
  ['Data/Notes/Plan: "A"?.md', 'Data/Notes/Plan_ _A__.md'],
  ['Data/Notes/aux.md', 'Data/Notes/_.md'],
  ['Data/Notes/etc./', 'Data/Notes/etc/'],
  ['Data/Files/.gitignore', 'Data/Files/.gitignore'],
])('gives %j a name that Windows takes', (name, onWindows) => {
  expect(toUnpackedName(name, 'win32')).toBe(onWindows)
  expect(toUnpackedName(name, 'linux')).toBe(name)
})

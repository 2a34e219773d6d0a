import { expect, it } from 'vitest'

import { interpretBinarySnapshot } from './binaryView'

const applied = (version: string) => ({
  availability: { source: 'mise', path: '/bin/tool', version } as const,
  application: { status: 'applied', version } as const,
})

it.each([
  ['1.10.0', '1.9.9', true],
  ['1.9.9', '1.10.0', false],
  ['2.0.0', '2.0.0-rc.2', true],
  ['2.0.0-rc.10', '2.0.0-rc.9', true],
  ['latest', '1.0.0', false],
  [undefined, '1.0.0', false],
])('with the latest version %s and %s installed, has an update: %s', (latest, version, hasUpdate) => {
  expect(interpretBinarySnapshot(applied(version), { latest }).hasUpdate).toBe(hasUpdate)
})

it('offers no update for a damaged copy, nor for one of the person', () => {
  const availability = { source: 'system', path: '/usr/bin/tool' } as const
  const application = { status: 'broken', version: '1.0.0' } as const
  expect(interpretBinarySnapshot({ availability, application }, { latest: '2.0.0' })).toEqual({
    source: 'system',
    installed: true,
    systemPath: '/usr/bin/tool',
    resolvedPath: '/usr/bin/tool',
    applicationStatus: 'broken',
    exactApplied: false,
    applicationVersion: '1.0.0',
    hasUpdate: false,
  })
  expect(interpretBinarySnapshot(undefined)).toEqual({
    source: 'none',
    installed: false,
    exactApplied: false,
    hasUpdate: false,
  })
})

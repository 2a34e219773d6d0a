import { writeFileSync } from 'node:fs'
import path from 'node:path'

import { expect, it } from 'vitest'

import { getNormalizedExecutablePath } from '@main/core/userDataLocation'
import { testFolder } from '@main/data/db/testDatabase'

import { LegacyHomeConfigReader } from './LegacyHomeConfigReader'

it.each([
  ['not JSON', null],
  ['[]', null],
  ['{"appDataPath": ""}', null],
  ['{"appDataPath": "/data"}', { [getNormalizedExecutablePath()]: '/data' }],
  ['{"appDataPath": [1, {"executablePath": "/a", "dataPath": ""}]}', null],
  ['{"appDataPath": [null, {"executablePath": "/a", "dataPath": "/data"}]}', { '/a': '/data' }],
])('reads from %s', (text, dataPaths) => {
  const file = path.join(testFolder(), 'config.json')
  expect(new LegacyHomeConfigReader(file).getUserDataPath()).toBeNull()
  writeFileSync(file, text)
  expect(new LegacyHomeConfigReader(file).getUserDataPath()).toEqual(dataPaths)
})

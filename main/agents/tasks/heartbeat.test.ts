import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { expect, it, onTestFinished } from 'vitest'

import { readHeartbeat } from './heartbeat'

it('is read from the folder alone, also where a link leads out of it', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-heartbeat-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = path.join(folder, 'HEARTBEAT.md')
  expect(await readHeartbeat(folder)).toBeUndefined()
  writeFileSync(file, '\n Look at the mail. \n')
  expect(await readHeartbeat(`${folder}/./`)).toBe('Look at the mail.')
  writeFileSync(file, ' \n')
  expect(await readHeartbeat(folder)).toBeUndefined()
  rmSync(file)
  symlinkSync(import.meta.filename, file)
  expect(await readHeartbeat(folder)).toBeUndefined()
})

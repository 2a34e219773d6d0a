import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'

import { expect, it, onTestFinished } from 'vitest'

import { bundleProgram, startProgram } from '@tests/support/ownProcess'

const ROOT = path.resolve(import.meta.dirname, '../..')
/** More of them try more moments to die in. */
const KILLS = Number(process.env.KILLS ?? 3)

it('has every file whole, and no bytes over, however often it was killed in the middle of a write', async () => {
  const source = path.join(import.meta.dirname, 'fixtures/program.ts')
  const script = await bundleProgram(source, path.join(ROOT, 'dist/filesTest'))
  const folder = mkdtempSync(path.join(tmpdir(), 'vorelith-files-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const start = (task: string) => startProgram(script, folder, task)

  let known = 0
  for (let kill = 0; kill < KILLS; kill += 1) {
    const writer = start('write')
    await once(writer.stdout, 'data')
    await delay(7 * kill)
    writer.kill('SIGKILL')
    await once(writer, 'exit')
    const report = JSON.parse(await text(start('check').stdout)) as { entries: number }
    expect(report).toEqual({ entries: expect.any(Number), damaged: [], left: report.entries })
    expect(report.entries).toBeGreaterThanOrEqual(known)
    known = report.entries
  }
  expect(known).toBeGreaterThan(0)
})

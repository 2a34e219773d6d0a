import { appendFileSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { text } from 'node:stream/consumers'

import { dialogs } from '@runtime'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openPromise } from 'yauzl'

import { application } from '@main/core/application'
import { localDay } from '@main/core/localDay'
import { type TestApp, testApp } from '@tests/support/testApp'

import { exportBundle, probeDestination, writeBundleZip } from './exportBundle'
import {
  type Candidate,
  discoverLogs,
  logMayOverlapRange,
  selectSourceCandidates,
  stageSourceCandidate,
} from './sources'

const MINUTE = 60_000
let app: TestApp<Record<never, never>>
beforeEach(async () => {
  app = await testApp({ services: {} })
  mkdirSync(path.join(app.folder, 'documents'))
})
afterEach(() => app.stop())

const at = (minutesAgo: number) => new Date(Date.now() - minutesAgo * MINUTE)
const logFile = () => path.join(application.getPath('app.logs'), `app.${localDay(at(5))}.log`)

/** Lets the user choose the file. */
const choose = (filePath: string | undefined) =>
  vi.spyOn(dialogs, 'showSaveDialog').mockResolvedValue({ filePath } as never)

async function read(file: string): Promise<Record<string, string>> {
  const zip = await openPromise(file, { autoClose: false })
  const contents: Record<string, string> = {}
  for await (const entry of zip.eachEntry()) {
    contents[entry.fileName] = await text(await zip.openReadStreamPromise(entry))
  }
  zip.close()
  return contents
}

it('holds the lines of the chosen time, whole entries of them, and what is known of the system', async () => {
  const recent = `${at(5).toISOString()} ERROR   [Test] failed\n    at the second line\n`
  writeFileSync(logFile(), `${at(90).toISOString()} INFO    [Test] long ago\n    also old\n${recent}`)
  const traces = path.join(application.getPath('feature.trace'), 'a topic')
  mkdirSync(traces, { recursive: true })
  const span = `${JSON.stringify({ startTime: at(5).getTime() })}\n`
  writeFileSync(path.join(traces, 'trace'), `${span}no span\n`)
  const destination = path.join(app.folder, 'documents/report.zip')
  choose(destination)
  const result = await exportBundle({ includeLogs: true, includeTraces: true, range: 'hour' })
  expect(result).toMatchObject({ status: 'saved', filePath: expect.stringMatching(/report\.zip$/) })
  const { 'diagnostics.json': manifest, ...sources } = await read(destination)
  expect(sources).toEqual({
    [`logs/${path.basename(logFile())}`]: recent,
    'traces/a_topic/trace.jsonl': span,
  })
  expect(JSON.parse(manifest!)).toMatchObject({
    system: { operatingSystem: { platform: process.platform } },
    warnings: ['malformed_lines'],
  })
  expect(readdirSync(path.dirname(destination))).toEqual(['report.zip'])
})

it('writes nothing among its own sources, and nothing over what came meanwhile', async () => {
  choose(path.join(application.getPath('app.logs'), 'report.zip'))
  const choice = { includeLogs: true, includeTraces: false, range: 'hour' as const }
  await expect(exportBundle(choice)).rejects.toMatchObject({ code: 'DESTINATION_INSIDE_SOURCE' })

  const destination = path.join(app.folder, 'documents/report.zip')
  const before = await probeDestination(destination)
  writeFileSync(destination, 'of somebody else')
  await expect(writeBundleZip(destination, before, destination, [])).rejects.toThrow('destination changed')
  expect(readdirSync(path.dirname(destination))).toEqual(['report.zip'])
})

it('copies of a log that grows what was there when it was looked at', async () => {
  const line = `${at(5).toISOString()} INFO    [Test] first\n`
  writeFileSync(logFile(), line)
  const range = { fromMs: at(60).getTime(), toMs: Date.now() + MINUTE }
  const [candidate] = await discoverLogs(range, new Set())
  appendFileSync(logFile(), `${at(4).toISOString()} INFO    [Test] second\n`)
  const copy = path.join(app.folder, 'copy')
  await stageSourceCandidate(candidate!, range, copy)
  expect(candidate!.eligibleBytes).toBe(line.length)
  writeFileSync(logFile(), 'short')
  await expect(stageSourceCandidate(candidate!, range, copy)).rejects.toThrow('changed')
})

it('takes the newest of each kind first, and only days that exist', () => {
  const make = (kind: 'logs' | 'traces', latestAt: number, eligibleBytes: number) =>
    ({ kind, latestAt, eligibleBytes }) as Candidate
  const [log, trace, older, oldest] = [
    make('logs', 4, 50),
    make('traces', 1, 30),
    make('logs', 3, 40),
    make('logs', 2, 20),
  ]
  expect(selectSourceCandidates([oldest, older, trace, log], 100)).toEqual([log, oldest, trace])
  expect(selectSourceCandidates([oldest, older, trace, log], 49)).toEqual([trace])
  const day = { fromMs: new Date(2026, 2, 1).getTime(), toMs: new Date(2026, 2, 3).getTime() }
  expect(logMayOverlapRange('app.2026-03-02.log', day)).toBe(true)
  expect(logMayOverlapRange('app.2026-02-30.log', day)).toBe(false)
})

import { mkdtempSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { expect, it } from 'vitest'

import { findFailedTrial, goBack, readRefused, takeTrial, type Trial, trialFile } from './trial'

function makeTrial(trial: Trial): string {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'trial-'))
  writeFileSync(trialFile(folder), JSON.stringify(trial))
  writeFileSync(path.join(folder, 'current'), trial.version)
  return folder
}

it('goes on with a trial that somebody disturbs by a second start, however old the update is', () => {
  const folder = makeTrial({ version: '2.1.0', previous: '2.0.0' })
  const yesterday = new Date(Date.now() - 24 * 60 * 60_000)
  utimesSync(trialFile(folder), yesterday, yesterday)

  expect(takeTrial(folder)).toBe(true)
  expect(findFailedTrial(folder)).toBeUndefined()
  expect(takeTrial(folder)).toBe(false)
})

it('brings back the version and the data from before a trial that has failed', () => {
  const data = path.join(mkdtempSync(path.join(os.tmpdir(), 'trial-data-')), 'data')
  const kept = [
    { file: data, existed: true },
    { file: `${data}-log`, existed: false },
  ]
  const folder = makeTrial({ version: '2.1.0', previous: '2.0.0', kept })
  writeFileSync(`${data}.before-update`, 'old')
  for (const { file } of kept) writeFileSync(file, 'new')

  goBack(folder, trialFile(folder))
  expect(readFileSync(path.join(folder, 'current'), 'utf8')).toBe('2.0.0')
  expect(readRefused(folder)).toEqual(['2.1.0'])
  expect(readFileSync(data, 'utf8')).toBe('old')
  expect(() => readFileSync(`${data}-log`)).toThrow('ENOENT')
})

it('offers a version again that only had no room to keep the data', () => {
  const folder = makeTrial({ version: '2.1.0', previous: '2.0.0', isBlameless: true })
  goBack(folder, trialFile(folder))
  expect(readFileSync(path.join(folder, 'current'), 'utf8')).toBe('2.0.0')
  expect(readRefused(folder)).toEqual([])
})

import { randomBytes } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { backUpIntoFolder } from '@main/backup/BackupManager'
import { application } from '@main/core/application'
import { CacheService } from '@main/data/CacheService'
import { writeBackupPassphrase } from '@main/data/db/carriedKeys'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'

import { testApp } from '../support/testApp'
import type { Benchmark } from './types'

const FILES = 500
const SMALL_FILES = 20_000
const MB = 2 ** 20

let memory = 0

/** The longest that windows wait for the main thread, in milliseconds of its own work. */
async function backUp(): Promise<number> {
  const disk = mkdtempSync(path.join(os.tmpdir(), 'vorelith-bench-'))
  const app = await testApp({ services: { DbService, CacheService, PreferenceService } })
  process.once('exit', () =>
    [disk, app.folder].forEach((folder) => rmSync(folder, { recursive: true, force: true })),
  )
  await app.get('PreferenceService').set('data.backup.webdav.pass', 'a key of a service')
  writeBackupPassphrase(app.get('DbService').getDb(), 'open sesame')
  const notes = path.join(application.getPath('app.userdata.data'), 'Notes')
  mkdirSync(notes, { recursive: true })
  for (let at = 0; at < FILES; at += 1) writeFileSync(path.join(notes, `${at}.bin`), randomBytes(MB))
  const text = 'Some words of a note that somebody has written. '.repeat(100)
  for (let at = 0; at < SMALL_FILES; at += 1) writeFileSync(path.join(notes, `${at}.md`), text)

  const before = process.memoryUsage.rss()
  let longest = 0
  let last = process.threadCpuUsage()
  const timer = setInterval(() => {
    const { user, system } = process.threadCpuUsage(last)
    last = process.threadCpuUsage()
    longest = Math.max(longest, (user + system) / 1000)
    memory = Math.max(memory, (process.memoryUsage.rss() - before) / MB)
  }, 0)
  await backUpIntoFolder(disk, 'all', false)
  clearInterval(timer)
  await app.stop()
  return longest
}

export const benchmarks: Benchmark[] = [
  { name: 'thread held up by a backup of 20,000 files with 600 MB', unit: 'ms', target: 16, run: backUp },
  { name: 'memory that it takes', unit: 'MB', target: 200, run: async () => memory },
]

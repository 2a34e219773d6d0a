import Database from 'better-sqlite3'
import { eq } from 'drizzle-orm'
import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'

import { expect, it } from 'vitest'

import { application } from '@main/core/application'
import { bootConfigService } from '@main/core/bootConfig'
import { getNormalizedExecutablePath } from '@main/core/userDataLocation'
import { AgentWorkspaceService } from '@main/data/agent/AgentWorkspaceService'
import { DbService } from '@main/data/db/DbService'
import { MIGRATION_V2_STATUS } from '@main/data/db/migrationStatus'
import { appStateTable } from '@main/data/db/schema'
import { testApp } from '@tests/support/testApp'

import { cleanupHandlers } from '../cleanup'
import { getLegacyHomeConfigUpdate } from './homeConfig'

const AGENTS = 'CREATE TABLE sessions (id)'
const MEMORIES = 'CREATE TABLE memories (id, memory)'
const VECTORS = 'CREATE TABLE vectors (id, pageContent, uniqueLoaderId, source, vector)'
const OTHERS = 'CREATE TABLE recipes (id)'
const DAMAGED = `SQLite format 3\0${'x'.repeat(5000)}`
const LINK = 'a link to a database of the user'

const EVERYTHING = {
  'Data/agents.db': AGENTS,
  'agents.db': 'a copy of Data/agents.db',
  'memories.db': MEMORIES,
  'Data/KnowledgeBase/0198': VECTORS,
  'Data/Files/custom-minapps.json': '[]',
  'Data/Agents/k3j9x2m1q/plan.txt': 'Vienna',
  'config.json': '{}',
  '.claude/settings.json': '{}',
  'IndexedDB/file__0.indexeddb.leveldb/LOG': '',
  'Local Storage/leveldb/LOG': '',
}

it('touches nothing before the data were taken over', async () => {
  await using app = await testApp({ services: { DbService } })
  const profile = makeFiles(app.folder, EVERYTHING)
  expect(await ask('offers_legacy')).toBe(false)
  expect(await ask('inspect')).toMatchObject({ size: { bytes: 0 } })
  expect(await ask('run')).toBe('skipped')
  expect(profile.list()).toEqual(Object.keys(EVERYTHING))

  settleMigration()
  expect(await ask('offers_legacy')).toBe(true)
  expect(await ask('inspect')).toMatchObject({
    size: { bytes: expect.any(Number), completeness: 'complete' },
  })
  expect(await ask('run')).toBe('cleared')
  expect(profile.list()).toEqual([])
})

it.each<{ what: string; files: Record<string, string>; left: string[]; status: string }>([
  {
    what: 'databases with other tables',
    files: {
      'Data/agents.db': OTHERS,
      'agents.db': AGENTS,
      'memories.db': AGENTS,
      'Data/KnowledgeBase/a': MEMORIES,
    },
    left: ['Data/agents.db', 'agents.db', 'memories.db', 'Data/KnowledgeBase/a'],
    status: 'skipped',
  },
  {
    what: 'damaged ones, and what never was one',
    files: { 'Data/agents.db': DAMAGED, 'memories.db': 'my memories', 'Data/KnowledgeBase/a.txt': 'notes' },
    left: ['Data/agents.db', 'memories.db', 'Data/KnowledgeBase/a.txt'],
    status: 'skipped',
  },
  {
    what: 'a second agents database that differs',
    files: { 'Data/agents.db': AGENTS, 'agents.db': `${AGENTS}; INSERT INTO sessions VALUES (1)` },
    left: ['agents.db'],
    status: 'partial',
  },
  {
    what: 'links, also beside a database and on the way to one',
    files: {
      'Data/agents.db': AGENTS,
      'Data/agents.db-journal': LINK,
      'memories.db': LINK,
      'Data/KnowledgeBase/a': LINK,
    },
    left: ['Data/agents.db', 'Data/agents.db-journal', 'memories.db', 'Data/KnowledgeBase/a'],
    status: 'skipped',
  },
  {
    what: 'what stood there before it became a folder of ours',
    files: {
      'earlier-files.json': '["config.json", "Data/agents.db"]',
      'config.json': '{}',
      'Data/agents.db': AGENTS,
    },
    left: ['earlier-files.json', 'config.json', 'Data/agents.db'],
    status: 'not_found',
  },
])('leaves $what', async ({ files, left, status }) => {
  await using app = await testApp({ services: { DbService } })
  settleMigration()
  const profile = makeFiles(app.folder, files)
  expect(await ask('run')).toBe(status)
  expect(profile.list()).toEqual(left)
  expect(existsSync(profile.outside)).toBe(true)
})

it('leaves the former folder of an agent in which a session still works', async () => {
  await using app = await testApp({ services: { DbService } })
  settleMigration()
  const profile = makeFiles(app.folder, { 'Data/Agents/in-use/a': '', 'Data/Agents/old/a': '' })
  const folder = path.join(application.getPath('feature.agents.data'), 'in-use')
  new AgentWorkspaceService().findOrCreateByPath(folder)
  await ask('run')
  expect(profile.list()).toEqual(['Data/Agents/in-use/a'])
})

const ours = { executablePath: '/app', dataPath: '/data' }
const other = { executablePath: '/other', dataPath: '/data' }
it.each([
  [[], 'invalid'],
  [{ appDataPath: '/data' }, 'unsafe'],
  [{ appDataPath: {} }, 'invalid'],
  [{ appDataPath: [other] }, 'not_applicable'],
  [{ appDataPath: [ours, { ...ours, dataPath: '/elsewhere' }] }, 'not_applicable'],
  [{ appDataPath: [{ ...ours, dataPath: '/data/sub/..' }] }, { value: null }],
  [{ theme: 1, appDataPath: [ours] }, { value: { theme: 1, appDataPath: [] } }],
  [{ appDataPath: ['?', ours, other, null] }, { value: { appDataPath: ['?', other, null] } }],
])('of the shared file %j leaves %j', (config, update) => {
  expect(getLegacyHomeConfigUpdate(config, '/app', '/data')).toEqual(update)
})

it('edits the shared file only while nobody else does', async () => {
  await using _app = await testApp({ services: { DbService } })
  settleMigration()
  const mine = {
    executablePath: getNormalizedExecutablePath(),
    dataPath: application.getPath('app.userdata'),
  }
  bootConfigService.set('app.user_data_path', { [mine.executablePath]: mine.dataPath })
  const folder = application.getPath('zentri.config')
  const [file, lock] = [path.join(folder, 'config.json'), path.join(folder, 'config.json.cleanup.lock')]
  mkdirSync(folder, { recursive: true })
  /** At once, since it may be read in the middle of it. */
  const write = (...entries: unknown[]) => {
    writeFileSync(`${file}.new`, JSON.stringify({ appDataPath: entries }))
    renameSync(`${file}.new`, file)
  }

  write(mine)
  writeFileSync(lock, '')
  const running = ask('run')
  write(mine, other)
  rmSync(lock)
  expect(await running).toBe('cleared')
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ appDataPath: [other] })

  write(mine)
  writeFileSync(lock, 'of a program that has died')
  utimesSync(lock, 0, 0)
  expect(await ask('run')).toBe('cleared')
  expect([file, lock].filter(existsSync)).toEqual([])
})

// ---- helpers ------------------------------------------------------------------------------------------------------

async function ask(what: 'offers_legacy' | 'inspect' | 'run'): Promise<unknown> {
  const context = { senderId: null }
  if (what === 'offers_legacy') return cleanupHandlers['app.cache_cleanup.offers_legacy'](undefined, context)
  const input = { groups: ['legacy_v1' as const] }
  if (what === 'inspect')
    return (await cleanupHandlers['app.cache_cleanup.inspect'](input, context)).results[0]
  return (await cleanupHandlers['app.cache_cleanup.run'](input, context)).results[0]?.status
}

/** As the end of a migration records it. */
function settleMigration(): void {
  const value = {
    status: 'completed',
    completedAt: 1,
    version: '2.0.0',
    error: null,
    isLegacyDataSettled: true,
  }
  const { key } = appStateTable
  application
    .get('DbService')
    .getDb()
    .update(appStateTable)
    .set({ value })
    .where(eq(key, MIGRATION_V2_STATUS))
    .run()
}

/** By path below the user data: SQL makes a database whose tables stand in its log alone, as after a crash. */
function makeFiles(folder: string, files: Record<string, string>) {
  const userData = application.getPath('app.userdata')
  const outside = path.join(folder, 'documents/mine.db')
  makeDatabase(outside, MEMORIES)
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(userData, name)
    mkdirSync(path.dirname(file), { recursive: true })
    if (content === LINK) symlinkSync(outside, file)
    else if (content.startsWith('CREATE')) makeDatabase(file, content)
    else if (content.startsWith('a copy of ')) {
      for (const suffix of ['', '-wal', '-shm'])
        cpSync(path.join(userData, content.slice(10)) + suffix, file + suffix)
    } else writeFileSync(file, content)
  }
  return { outside, list: () => Object.keys(files).filter((name) => existsSync(path.join(userData, name))) }
}

function makeDatabase(file: string, sql: string): void {
  mkdirSync(path.dirname(file), { recursive: true })
  const db = new Database(`${file}.making`)
  db.pragma('journal_mode = WAL')
  db.exec(sql)
  for (const suffix of ['', '-wal', '-shm']) cpSync(`${file}.making${suffix}`, file + suffix)
  db.close()
  rmSync(`${file}.making`)
}

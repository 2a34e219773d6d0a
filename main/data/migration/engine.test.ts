import { readdirSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'

import { openDatabase } from '../db/connection'
import { applyMigrations } from '../db/migrations'
import { isLegacyDataSettled } from '../db/migrationStatus'
import { promptTable } from '../db/schema'
import { MIGRATIONS, testFolder } from '../db/testDatabase'
import { migrate } from './engine'
import { PromptMigrator } from './prompts/PromptMigrator'
import { createSources } from './sources/createSources'
import type { Migrator } from './types'

const phrase = { title: 'Hello', content: 'Say hello' }

/** A database with one prompt of its own lies there already. */
async function prepareRun(...migrators: Migrator[]) {
  const databaseFile = path.join(testFolder(), 'app.sqlite')
  const db = openDatabase(databaseFile)
  applyMigrations(db, MIGRATIONS)
  db.insert(promptTable).values({ title: 'Own', content: 'Own', orderKey: 'a0' }).run()
  db.$client.close()
  const sources = await createSources({
    reduxState: { assistants: { defaultAssistant: { regularPhrases: [phrase, { title: 'Empty' }] } } },
  })
  const progress: number[] = []
  const onProgress = ({ overallProgress }: { overallProgress: number }) => void progress.push(overallProgress)
  const run = () =>
    migrate({
      databaseFile,
      schema: MIGRATIONS,
      migrators,
      sources,
      unreadable: ['topics: 7'],
      lost: ['chat'],
      onProgress,
    })
  return { databaseFile, progress, run }
}

function readPrompts(databaseFile: string) {
  const db = openDatabase(databaseFile)
  try {
    return {
      titles: db
        .select()
        .from(promptTable)
        .all()
        .map(({ title }) => title),
      isSettled: isLegacyDataSettled(db),
    }
  } finally {
    db.$client.close()
  }
}

it('puts a new database in the place of the old one, which stays beside it', async () => {
  const { databaseFile, progress, run } = await prepareRun(new PromptMigrator())
  const { report, summary } = await run()
  expect(report).toMatchObject([
    { subject: 'Old records', isLeftOut: true, count: 1, names: ['Chats'] },
    { subject: 'Old records', isLeftOut: true, count: 1, names: ['topics: 7'] },
    { subject: 'Prompts', isLeftOut: true, count: 1, names: ['Empty'] },
  ])
  expect(summary.itemsProcessed).toBe(1)
  expect(progress).toEqual(progress.toSorted((a, b) => a - b))
  expect(progress.at(-1)).toBe(100)
  expect(readPrompts(databaseFile)).toEqual({ titles: ['Hello'], isSettled: true })
  const aside = readdirSync(path.dirname(databaseFile)).find((name) => /\.damaged-\d+$/.test(name))!
  expect(readPrompts(path.join(path.dirname(databaseFile), aside)).titles).toEqual(['Own'])
})

it.each<[string, Partial<Migrator>, string]>([
  ['fails', { execute: () => Promise.reject(new Error('Disk full')) }, 'Disk full'],
  ['loses a record', { validate: () => 0 }, 'of 2 records, 0 are there and 0 were left out'],
])('changes nothing when a migrator %s', async (_, fault, message) => {
  const odd: Migrator = { id: 'note', prepare: () => 2, execute: () => {}, validate: () => 2, ...fault }
  const { databaseFile, run } = await prepareRun(new PromptMigrator(), odd)
  await expect(run()).rejects.toThrow(message)
  expect(readPrompts(databaseFile)).toEqual({ titles: ['Own'], isSettled: false })
  expect(readdirSync(path.dirname(databaseFile)).filter((name) => name.includes('migrating'))).toEqual([])
})

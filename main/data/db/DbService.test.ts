import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { MessageData } from '@shared/data/message'
import { damageTable } from '@tests/support/damageTable'
import { testApp } from '@tests/support/testApp'
import { eq, sql } from 'drizzle-orm'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { describe, expect, it, vi } from 'vitest'

import { application } from '../../core/application'
import { MendableStartError, type ServiceInitError } from '../../core/lifecycle'
import { isOwnEntry } from '../../services/userData/ownEntries'
import type { Db } from './connection'
import { wasDamagedLately } from './damagedDatabase'
import { DbService } from './DbService'
import { writePreference } from './preferences'
import {
  agentSessionMessageTable,
  agentSessionTable,
  agentWorkspaceTable,
  appStateTable,
  messageTable,
  topicTable,
} from './schema'
import { testDatabase, testFolder } from './testDatabase'
import { Upkeep } from './upkeep'

const topic = { id: 't', orderKey: 'a0' }
const message: typeof messageTable.$inferInsert = {
  id: 'm',
  topicId: 't',
  role: 'user',
  status: 'success',
  data: { parts: [] },
}
const text = (...texts: string[]) => ({ parts: texts.map((part) => ({ type: 'text' as const, text: part })) })

describe('the service', () => {
  it('writes a transaction wholly, or not at all with the very error', async () => {
    await using app = await testApp({ services: { DbService } })
    const service = app.get('DbService')
    const error = DataApiErrorFactory.notFound('Topic', 't')
    const refused = () =>
      service.withWriteTx((tx) => {
        tx.insert(topicTable).values(topic).run()
        throw error
      })
    expect(refused).toThrow(error)
    expect(service.getDb().select().from(topicTable).all()).toEqual([])
    expect(service.withWriteTx((tx) => tx.insert(topicTable).values(topic).returning().get().id)).toBe('t')

    await app.restart()
    expect(app.get('DbService').getDb().select().from(topicTable).all()).toMatchObject([topic])
  })

  it.each<[string, (file: string) => void]>([
    ['is damaged', (file) => writeFileSync(file, 'no database '.repeat(1000))],
    [
      'has lost its content',
      (file) => {
        writeFileSync(file, '')
        writeFileSync(application.getPath('app.userdata', 'version.log'), '2.0.0')
      },
    ],
    ['is damaged where the settings stand', (file) => damageTable(file, 'preference')],
  ])(
    'offers to begin anew when its file %s, and clears nothing of the old one away',
    async (_, damageFile) => {
      await using app = await testApp({ services: { DbService } })
      writePreference(app.get('DbService').getDb(), 'app.user.name', 'Ada')
      const file = application.getPath('app.database.file')
      const damage = async () => damageFile(file)
      const { cause } = (await app.restart(damage).catch((error: unknown) => error)) as ServiceInitError
      expect(cause).toBeInstanceOf(MendableStartError)
      expect(wasDamagedLately(file)).toBe(false)
      ;(cause as MendableStartError).remedy.apply()
      await app.restart()
      expect(app.get('DbService').getDb().select().from(topicTable).all()).toEqual([])
      expect(wasDamagedLately(file)).toBe(true)
      expect(
        isOwnEntry(
          'Data',
          readdirSync(dirname(file)).find((name) => name.includes('damaged'))!,
        ),
      ).toBe(true)
    },
  )

  it('takes an empty file for a first start that was cut short where nothing else is there', async () => {
    await using app = await testApp({ services: { DbService } })
    await app.restart(async () => writeFileSync(application.getPath('app.database.file'), ''))
    expect(app.get('DbService').getDb().select().from(topicTable).all()).toEqual([])
  })

  it('offers no old data for migration on a database that it made', async () => {
    await using app = await testApp({ services: { DbService } })
    const states = app.get('DbService').getDb().select().from(appStateTable)
    expect(states.where(eq(appStateTable.key, 'migration_v2_status')).get()?.value).toEqual({
      status: 'completed',
      completedAt: expect.any(Number),
      version: '2.0.0',
      error: null,
    })
  })
})

it('keeps each write wholly or not at all when the process is killed', async () => {
  const file = join(testFolder(), 'killed.sqlite')
  testDatabase(file)
    .insert(topicTable)
    .values({ ...topic, name: '0' })
    .run()
  for (const killAfter of [50, 333]) {
    const child = spawn(process.execPath, ['-e', WRITE_ON, file], { stdio: ['ignore', 'pipe', 'inherit'] })
    const lines = createInterface({ input: child.stdout })
    let written = 0
    lines.on('line', () => {
      if (++written === killAfter) child.kill('SIGKILL')
    })
    await once(child, 'exit')
    expect(child.signalCode).toBe('SIGKILL')

    const db = testDatabase(file)
    expect(db.$client.pragma('integrity_check', { simple: true })).toBe('ok')
    db.run(sql`INSERT INTO message_fts(message_fts, rank) VALUES ('integrity-check', 1)`)
    const count = db.select().from(messageTable).all().length
    expect(db.select().from(topicTable).get()?.name).toBe(String(count))
    expect(count).toBeGreaterThanOrEqual(killAfter)
  }
})

/** One message and the count of all in one transaction, again and again. */
const WRITE_ON = `
  const database = new (require('better-sqlite3'))(process.argv[1])
  const insert = database.prepare("INSERT INTO message (id, topic_id, role, data, status, created_at, updated_at) VALUES (?, 't', 'user', ?, 'success', 0, 0)")
  const count = database.prepare("UPDATE topic SET name = name + 1 WHERE id = 't'")
  const data = JSON.stringify({ parts: [{ type: 'text', text: 'some text to find '.repeat(50) }] })
  const write = database.transaction(() => { insert.run(crypto.randomUUID(), data); count.run() })
  for (let i = 0; ; i++) { write(); require('node:fs').writeSync(1, i + '\\n') }
`

describe('the text to search', () => {
  const found = (db: Db, table: 'message' | 'agent_session_message', term: string) =>
    db
      .all<{ id: string }>(
        sql`SELECT id FROM ${sql.identifier(table)} AS base JOIN ${sql.identifier(`${table}_fts`)} AS fts
          ON fts.rowid = base.fts_rowid WHERE fts.searchable_text LIKE ${`%${term}%`}`,
      )
      .map((row) => row.id)

  it('follows the readable parts of a message through insert, update and delete', () => {
    const db = testDatabase()
    db.insert(topicTable).values(topic).run()
    const data: MessageData = {
      parts: [
        { type: 'text', text: 'Hello' },
        { type: 'data-code', data: { content: 'let answer = 42' } },
        { type: 'data-error', data: { name: null, message: 'hidden', stack: null } },
        { type: 'reasoning', text: 'Grüße' },
      ],
    }
    db.insert(messageTable)
      .values([
        { ...message, data },
        { ...message, id: 'empty' },
      ])
      .run()
    const texts = () =>
      db
        .select({ text: messageTable.searchableText })
        .from(messageTable)
        .all()
        .map((row) => row.text)
    expect(texts()).toEqual(['Hello\nlet answer = 42\nGrüße', ''])
    expect([found(db, 'message', 'ANSWER = 4'), found(db, 'message', 'hidden')]).toEqual([['m'], []])

    db.update(messageTable)
      .set({ data: text('Goodbye') })
      .where(eq(messageTable.id, 'm'))
      .run()
    expect([found(db, 'message', 'goodbye'), found(db, 'message', 'answer')]).toEqual([['m'], []])
    db.delete(messageTable).where(eq(messageTable.id, 'm')).run()
    expect(found(db, 'message', 'goodbye')).toEqual([])
    db.run(sql`INSERT INTO message_fts(message_fts, rank) VALUES ('integrity-check', 1)`)
  })

  it('follows an answer of an agent that grows', () => {
    const db = testDatabase()
    const orderKey = 'a0'
    db.insert(agentWorkspaceTable).values({ id: 'w', name: 'w', path: '/w', type: 'user', orderKey }).run()
    db.insert(agentSessionTable).values({ id: 's', workspaceId: 'w', orderKey }).run()
    db.insert(agentSessionMessageTable)
      .values({ id: 'm', sessionId: 's', role: 'assistant', status: 'pending', data: { parts: [] } })
      .run()
    db.update(agentSessionMessageTable)
      .set({ data: text('Finished', 'the task') })
      .run()
    expect(found(db, 'agent_session_message', 'finished\nthe')).toEqual(['m'])
  })
})

it('tidies up between the writes', async () => {
  const file = join(testFolder(), 'busy.sqlite')
  const db = testDatabase(file)
  db.insert(topicTable).values(topic).run()
  const write = (id: string) =>
    db
      .insert(messageTable)
      .values({ ...message, id, data: text(`${id} ${'lorem ipsum dolor '.repeat(400)}`) })
      .run()
  const pieces = () => db.$client.prepare('SELECT COUNT(DISTINCT segid) FROM message_fts_idx').pluck().get()
  for (let i = 0; i < 300; i++) write(`m${i}`)
  expect(pieces()).toBe(300)
  const size = statSync(`${file}-wal`).size

  await new Upkeep(db).run()
  expect(pieces()).toBeLessThan(10)
  // A log that was folded in is written anew from its beginning.
  await vi.waitFor(() => {
    write(crypto.randomUUID())
    expect(db.$client.pragma('wal_checkpoint(PASSIVE)')).toMatchObject([
      { log: expect.toSatisfy((n) => n < 100) },
    ])
  })
  expect(size).toBeGreaterThan(4 * 1024 * 1024)
})

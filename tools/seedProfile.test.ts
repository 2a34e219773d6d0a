import { openDatabase } from '@main/data/db/connection'
import { applyMigrations } from '@main/data/db/migrations'
import { assistantTable, messageTable, topicTable } from '@main/data/db/schema'
import { AssistantIdSchema, AssistantSettingsSchema } from '@shared/data/assistant'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, it } from 'vitest'

import { seedProfile } from './seedProfile'

it('makes the same sound profile every time', () => {
  const make = () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'vorelith-seed-'))
    const db = openDatabase(path.join(folder, 'made-up.sqlite'))
    applyMigrations(db, path.resolve('migrations'))
    const longest = seedProfile(db.$client, { topics: 20, messages: 500, longestTopic: 100 })
    db.$client.exec("INSERT INTO message_fts(message_fts, rank) VALUES ('integrity-check', 1)")
    expect(db.$client.pragma('foreign_key_check')).toEqual([])
    const profile = {
      longest,
      assistants: db.select().from(assistantTable).all(),
      topics: db.select().from(topicTable).all(),
      messages: db.select().from(messageTable).all(),
    }
    db.$client.close()
    rmSync(folder, { recursive: true })
    return profile
  }
  const profile = make()
  const { longest, assistants, topics, messages } = profile
  expect([topics.length, messages.filter((message) => message.role !== 'root').length]).toEqual([20, 500])
  expect(messages.filter((message) => message.topicId === longest)).toHaveLength(101)
  for (const { id, settings } of assistants) {
    expect(AssistantIdSchema.parse(id)).toBe(id)
    expect(AssistantSettingsSchema.parse(settings)).toEqual(settings)
  }
  expect(make()).toEqual(profile)
})

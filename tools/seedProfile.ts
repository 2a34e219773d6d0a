import type { AssistantSettings } from '@shared/data/assistant'
import type Database from 'better-sqlite3'
import { generateNKeysBetween } from 'fractional-indexing'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { parseArgs } from 'node:util'

import type * as Connection from '../main/data/db/connection'
import type * as Migrations from '../main/data/db/migrations'

/**
 * Fills an empty database with a large made-up profile, for measurements and for trying things out. The same
 * options always give the same rows.
 *
 *     node tools/seedProfile.ts <new database file> [--topics=5000] [--messages=100000] [--text-length=400]
 */
interface ProfileOptions {
  topics: number
  /** In all topics together; one of them gets `longestTopic`, the others share the rest unevenly. */
  messages: number
  longestTopic: number
  /** Characters of an answer on average; questions are shorter. */
  textLength: number
  assistants: number
  pins: number
  seed: number
}

const DEFAULT_PROFILE: ProfileOptions = {
  topics: 5000,
  messages: 100_000,
  longestTopic: 2000,
  textLength: 400,
  assistants: 20,
  pins: 3,
  seed: 1,
}

/** Gives the id of the longest topic. */
export function seedProfile(database: Database.Database, options: Partial<ProfileOptions> = {}): string {
  const wanted = { ...DEFAULT_PROFILE, ...options }
  const profile = new MadeUpProfile(database, wanted)
  return withoutIndexing(database, () => database.transaction(() => profile.fill())())
}

/** The index takes all messages at once in a fraction of the time. */
function withoutIndexing<T>(database: Database.Database, work: () => T): T {
  const trigger = database
    .prepare("SELECT sql FROM sqlite_master WHERE name = 'message_fts_insert'")
    .pluck()
    .get() as string
  database.exec('DROP TRIGGER message_fts_insert')
  const result = work()
  database.exec("INSERT INTO message_fts(message_fts) VALUES ('rebuild'), ('optimize')")
  database.exec(trigger)
  return result
}

const START = Date.UTC(2025, 0, 1)
const MINUTE = 60_000
const COMMON_WORDS =
  `the and of to in is that for with model answer question code idea time data because without example result
  error function value request network memory database привет данные ответ 模型 回答 数据 café naïve Größe`.split(
    /\s+/,
  )
const SYLLABLES =
  'ba ce di fo gu ha je ki lo mu na pe ri so tu va we xi yo zu bra cle dri flo gru pla ste tri'.split(' ')
/** Common words first, then rarer and rarer ones, so that a search finds many messages or few. */
const WORDS = [
  ...COMMON_WORDS,
  ...SYLLABLES.flatMap((first) =>
    SYLLABLES.flatMap((second) => SYLLABLES.map((third) => first + second + third)),
  ),
]

class MadeUpProfile {
  private state: number
  private messageCount = 0
  private readonly insertMessage: Database.Statement

  private readonly database: Database.Database
  private readonly options: ProfileOptions

  constructor(database: Database.Database, options: ProfileOptions) {
    this.database = database
    this.options = options
    this.state = options.seed
    this.insertMessage = database.prepare(
      `INSERT INTO message (id, topic_id, parent_id, role, data, outline, searchable_text, status, siblings_group_id,
        fts_rowid, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, 'success', ?, ?, ?, ?)`,
    )
  }

  fill(): string {
    const assistants = this.addAssistants()
    const { topics } = this.options
    const keys = generateNKeysBetween(null, null, topics)
    const sizes = this.topicSizes()
    const insertTopic = this.database.prepare(
      `INSERT INTO topic (id, name, assistant_id, active_node_id, order_key, created_at, updated_at)
        VALUES (?, ?, ?, NULL, ?, ?, ?)`,
    )
    const finishTopic = this.database.prepare(
      'UPDATE topic SET active_node_id = ?, updated_at = ? WHERE id = ?',
    )
    const ids = sizes.map((size, i) => {
      const id = this.uuid()
      const createdAt = START + i * 2 * 60 * MINUTE
      insertTopic.run(id, this.text(30), this.pick(assistants), keys[i], createdAt, createdAt)
      const last = this.addMessages(id, size, createdAt)
      finishTopic.run(last.id, last.createdAt, id)
      return id
    })
    this.addPins(ids)
    return ids[0]!
  }

  private addAssistants(): string[] {
    const { assistants } = this.options
    const insert = this.database.prepare(
      `INSERT INTO assistant (id, name, prompt, settings, order_key, created_at, updated_at)
        VALUES (?, ?, ?, ?, ?, ?, ?)`,
    )
    return generateNKeysBetween(null, null, assistants).map((key) => {
      const id = this.uuid()
      insert.run(id, this.text(12), this.text(200), JSON.stringify(ASSISTANT_SETTINGS), key, START, START)
      return id
    })
  }

  /** A question and an answer in turn below the root; now and then two models answer. */
  private addMessages(topicId: string, count: number, createdAt: number): { id: string; createdAt: number } {
    let parent = this.addMessage(topicId, null, 'root', '', createdAt)
    let role: 'user' | 'assistant' = 'user'
    for (let left = count; left > 0; left--) {
      createdAt += MINUTE
      const length = this.options.textLength * (role === 'user' ? 0.3 : 0.4 + this.random() * 1.2)
      const isGroup = role === 'assistant' && left > 1 && this.random() < 0.05
      const group = isGroup ? left : 0
      if (isGroup) {
        this.addMessage(topicId, parent, role, this.text(length), createdAt - 1, group)
        left--
      }
      parent = this.addMessage(topicId, parent, role, this.text(length), createdAt, group)
      role = role === 'user' ? 'assistant' : 'user'
    }
    return { id: parent, createdAt }
  }

  private addMessage(
    topicId: string,
    parentId: string | null,
    role: string,
    text: string,
    createdAt: number,
    siblingsGroupId = 0,
  ): string {
    const id = this.uuid(createdAt)
    const data = JSON.stringify({ parts: text ? [{ type: 'text', text }] : [] })
    const preview = text.length > 50 ? `${text.slice(0, 50)}…` : text
    const row = (this.messageCount += 1)
    this.insertMessage.run(
      id,
      topicId,
      parentId,
      role,
      data,
      JSON.stringify({ preview }),
      text,
      siblingsGroupId,
      row,
      createdAt,
      createdAt,
    )
    return id
  }

  private addPins(topics: string[]): void {
    const insert = this.database.prepare(
      `INSERT INTO pin (id, entity_type, entity_id, order_key, created_at, updated_at)
        VALUES (?, 'topic', ?, ?, ?, ?)`,
    )
    generateNKeysBetween(null, null, Math.min(this.options.pins, topics.length)).forEach((key, i) => {
      const topic = topics[Math.floor((i * topics.length) / this.options.pins)]
      insert.run(this.uuid(), topic, key, START, START)
    })
  }

  /** The longest first; of the others a few are long and most are short, as in life. */
  private topicSizes(): number[] {
    const { topics, messages, longestTopic } = this.options
    const longest = topics === 1 ? messages : Math.min(longestTopic, messages)
    const weights = Array.from({ length: topics - 1 }, () => 0.2 + this.random() ** 4 * 5)
    const total = weights.reduce((sum, weight) => sum + weight, 0)
    let left = messages - longest
    const sizes = weights.map((weight, i) => {
      const size =
        i === weights.length - 1 ? left : Math.min(left, Math.round((weight / total) * (messages - longest)))
      left -= size
      return size
    })
    return [longest, ...sizes]
  }

  private text(length: number): string {
    let text = ''
    while (text.length < length) text += `${WORDS[Math.floor(this.random() ** 6 * WORDS.length)]} `
    return text.trimEnd()
  }

  private pick<T>(list: readonly T[]): T {
    return list[Math.floor(this.random() * list.length)]!
  }

  /** Version 4, or version 7 for a row that sorts by its time. */
  private uuid(time?: number): string {
    const digits = Array.from({ length: 4 }, () =>
      Math.floor(this.random() * 2 ** 32)
        .toString(16)
        .padStart(8, '0'),
    ).join('')
    const head = time === undefined ? digits.slice(0, 12) : time.toString(16).padStart(12, '0')
    const version = time === undefined ? '4' : '7'
    return `${head.slice(0, 8)}-${head.slice(8)}-${version}${digits.slice(13, 16)}-8${digits.slice(17, 20)}-${digits.slice(20)}`
  }

  /** mulberry32: small, quick and the same everywhere. */
  private random(): number {
    this.state = (this.state + 0x6d2b79f5) | 0
    let t = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state)
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32
  }
}

const ASSISTANT_SETTINGS: AssistantSettings = {
  temperature: 1,
  enableTemperature: false,
  topP: 1,
  enableTopP: false,
  maxTokens: 4096,
  enableMaxTokens: false,
  streamOutput: true,
  reasoning_effort: 'default',
  mcpMode: 'manual',
  maxToolCalls: 100,
  enableMaxToolCalls: true,
  enableWebSearch: false,
  enableGenerateImage: false,
  customParameters: [],
}

async function main(): Promise<void> {
  const { positionals, values } = parseArgs({
    allowPositionals: true,
    options: {
      topics: { type: 'string' },
      messages: { type: 'string' },
      'text-length': { type: 'string' },
      seed: { type: 'string' },
    },
  })
  const [file] = positionals
  if (!file || existsSync(file)) {
    console.error(file ? `${file} exists already` : 'Name the database file to create')
    process.exit(1)
  }
  const options = { ...values, textLength: values['text-length'] }
  const numbers = Object.entries(options).flatMap(([name, value]) => (value ? [[name, Number(value)]] : []))
  const { openDatabase, applyMigrations } = await buildDatabaseModules()
  const db = openDatabase(file)
  applyMigrations(db, path.join(ROOT, 'migrations'))
  seedProfile(db.$client, Object.fromEntries(numbers))
  db.$client.close()
}

const ROOT = path.join(import.meta.dirname, '..')

/** Node.js alone can't resolve the aliases of the application's modules. */
async function buildDatabaseModules(): Promise<typeof Connection & typeof Migrations> {
  const outDir = path.join(ROOT, 'dist/seedProfile')
  const input = Object.fromEntries(
    ['connection', 'migrations'].map((name) => [name, path.join(ROOT, `main/data/db/${name}.ts`)]),
  )
  const { build } = await import('vite')
  const configFile = path.join(ROOT, 'vite.main.config.ts')
  await build({ configFile, logLevel: 'warn', build: { outDir, rolldownOptions: { input } } })
  const load = (name: string) => import(pathToFileURL(path.join(outDir, `${name}.js`)).href)
  return { ...(await load('connection')), ...(await load('migrations')) }
}

if (import.meta.main) await main()

import type Database from 'better-sqlite3'

import type { LegacyWord } from '@shared/data/legacyNames'

import type { KnowledgeVectorSourceReader } from './KnowledgeVectorSourceReader'

/** The stores of the previous generation. Nothing here was checked: any value may be of any kind. */
export interface MigrationSources {
  /** The state of its window: slices such as "assistants". */
  readonly reduxState: ReduxStateReader
  /** Something of that state by our own word for it, wherever it lies there. */
  find(word: LegacyWord): unknown
  /** The tables of its window: "topics", "message_blocks", "files" and so on. */
  readonly dexieExport: DexieReader
  /** The settings among these tables, by their ids. */
  readonly dexieSettings: KeyValueReader
  /** What else its window kept as texts; those that are JSON are parsed. */
  readonly localStorage: KeyValueReader
  /** The members of its `config.json`. */
  readonly electronStore: KeyValueReader
  /** A copy of its agents database, to be read only. */
  readonly agents: Database.Database | undefined
  readonly knowledgeVectorSource: Pick<KnowledgeVectorSourceReader, 'openBase'>
}

export interface ReduxStateReader {
  getCategory(category: string): unknown
  /** `key` is a member of the slice, or a path with full stops. */
  get(category: string, key: string): unknown
}

export interface KeyValueReader {
  get(key: string): unknown
  keys(): Iterable<string>
}

export interface DexieReader {
  tableExists(table: string): boolean
  /** For small tables. One that doesn't exist has no records. */
  readTable(table: string): Promise<unknown[]>
  /** One record after the other, so that a large table is never in memory as a whole. */
  streamTable(table: string): AsyncIterable<unknown>
}

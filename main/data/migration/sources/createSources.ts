import type Database from 'better-sqlite3'

import { isRecord } from '@shared/utils/isRecord'

import { findLegacyState, memberOf } from './findLegacyState'
import type { DexieReader, KeyValueReader, MigrationSources, ReduxStateReader } from './types'

export interface OldData {
  /** By the names of the slices. */
  reduxState?: unknown
  /** By the names of the tables. */
  dexieExport?: Record<string, unknown[]> | DexieReader
  localStorage?: Record<string, unknown>
  /** The content of `config.json`. */
  electronStore?: unknown
  agents?: Database.Database
  knowledgeVectorSource?: MigrationSources['knowledgeVectorSource']
}

export async function createSources(old: OldData): Promise<MigrationSources> {
  const reduxState = readState(old.reduxState)
  const dexieExport = isDexieReader(old.dexieExport) ? old.dexieExport : readLists(old.dexieExport ?? {})
  const settings = (await dexieExport.readTable('settings')).filter(isRecord)
  return {
    reduxState,
    find: (word) => findLegacyState(old.reduxState, word),
    dexieExport,
    dexieSettings: readMembers(Object.fromEntries(settings.map(({ id, value }) => [String(id), value]))),
    localStorage: readMembers(old.localStorage),
    electronStore: readMembers(old.electronStore),
    agents: old.agents,
    knowledgeVectorSource: old.knowledgeVectorSource ?? { openBase: () => ({ status: 'missing' }) },
  }
}

const readState = (state: unknown): ReduxStateReader => ({
  getCategory: (category) => memberOf(state, category),
  get: (category, key) => key.split('.').reduce(memberOf, memberOf(state, category)),
})

function readMembers(record: unknown): KeyValueReader {
  const members = new Map(isRecord(record) ? Object.entries(record) : [])
  return { get: (key) => members.get(key), keys: () => members.keys() }
}

const isDexieReader = (tables: OldData['dexieExport']): tables is DexieReader =>
  typeof tables?.streamTable === 'function'

const readLists = (tables: Record<string, unknown[]>): DexieReader => ({
  tableExists: (table) => Object.hasOwn(tables, table),
  readTable: async (table) => tables[table] ?? [],
  async *streamTable(table) {
    yield* tables[table] ?? []
  },
})

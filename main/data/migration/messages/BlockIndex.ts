import type Database from 'better-sqlite3'

import { isRecord } from '@shared/utils/isRecord'

import type { MigrationContext } from '../types'
import type { LegacyBlock } from './legacyBlocks'

const BATCH_SIZE = 500

/**
 * The blocks of all messages by their ids, in a table that lies on the disk and goes with the connection: they are most of
 * what a person has written, too much for the memory.
 */
export class BlockIndex {
  private readonly client: Database.Database
  private readonly find: Database.Statement<[string], { payload: string }>

  private constructor({ database }: MigrationContext) {
    this.client = database.getDb().$client
    this.client.pragma('temp_store = FILE')
    this.client.exec('CREATE TEMP TABLE migration_chat_blocks (id TEXT PRIMARY KEY, payload TEXT NOT NULL)')
    this.find = this.client.prepare('SELECT payload FROM migration_chat_blocks WHERE id = ?')
  }

  static async create(context: MigrationContext): Promise<BlockIndex> {
    const index = new BlockIndex(context)
    let batch: LegacyBlock[] = []
    for await (const block of context.old.dexieExport.streamTable('message_blocks')) {
      if (isRecord(block) && typeof block['id'] === 'string') batch.push(block)
      if (batch.length < BATCH_SIZE) continue
      index.add(batch)
      batch = []
      await context.progress(0)
    }
    index.add(batch)
    return index
  }

  private add(blocks: readonly LegacyBlock[]): void {
    const insert = this.client.prepare('INSERT OR REPLACE INTO migration_chat_blocks VALUES (?, ?)')
    this.client.transaction(() => blocks.forEach((block) => insert.run(block['id'], JSON.stringify(block))))()
  }

  /** In the order of the ids, without those that are missing. */
  read(ids: readonly unknown[]): LegacyBlock[] {
    return ids.flatMap((id) => {
      const found = typeof id === 'string' ? this.find.get(id) : undefined
      return found ? [JSON.parse(found.payload) as LegacyBlock] : []
    })
  }

  drop(): void {
    this.client.exec('DROP TABLE migration_chat_blocks')
  }
}

import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Anchor, Move } from '@shared/data/api/order'
import type { CreatePrompt, Prompt, UpdatePrompt } from '@shared/data/prompt'
import { eq, or } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { applicationDatabase, containsText, type DataSource } from '../db/dataSource'
import { moveRows } from '../db/moveRows'
import { insertWithOrderKey } from '../db/orderKeys'
import { timesOf } from '../db/rows'
import { promptTable } from '../db/schema'
import { registerDataService } from '../registry'

const logger = loggerService.withContext('DataApi:PromptService')

/** The user's library of prompts, in the order that the user gave it. */
export class PromptService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  /** `search` is found in the title or the content, in any letter case. */
  list({ search = '' }: { search?: string } = {}): Prompt[] {
    const db = this.database.getDb()
    const isFound = or(
      containsText(db, promptTable.title, search),
      containsText(db, promptTable.content, search),
    )
    return db
      .select()
      .from(promptTable)
      .where(search ? isFound : undefined)
      .orderBy(promptTable.orderKey, promptTable.id)
      .all()
      .map(rowToPrompt)
  }

  getById(id: string): Prompt {
    return requirePrompt(
      id,
      this.database.getDb().select().from(promptTable).where(eq(promptTable.id, id)).get(),
    )
  }

  create(input: CreatePrompt): Prompt {
    const row = this.database.withWriteTx((tx) => insertWithOrderKey(tx, promptTable, input))
    logger.info('Created prompt', { id: row.id })
    announce('membership', [row.id])
    return rowToPrompt(row)
  }

  update(id: string, changes: UpdatePrompt): Prompt {
    if (Object.values(changes).every((value) => value === undefined)) return this.getById(id)
    const row = this.database
      .getDb()
      .update(promptTable)
      .set(changes)
      .where(eq(promptTable.id, id))
      .returning()
      .get()
    const prompt = requirePrompt(id, row)
    logger.info('Updated prompt', { id, changes: Object.keys(changes) })
    announce('projection', [id])
    return prompt
  }

  delete(id: string): void {
    const { changes } = this.database.getDb().delete(promptTable).where(eq(promptTable.id, id)).run()
    if (changes === 0) throw DataApiErrorFactory.notFound('Prompt', id)
    logger.info('Deleted prompt', { id })
    announce('membership', [id])
  }

  reorder(id: string, anchor: Anchor): void {
    this.reorderBatch([{ id, anchor }])
  }

  reorderBatch(moves: Move[]): void {
    if (moves.length === 0) return
    this.database.withWriteTx((tx) => moveRows(tx, 'Prompt', promptTable, moves))
    announce(
      'projection',
      moves.map((move) => move.id),
    )
  }
}

export const promptService = new PromptService()
registerDataService('PromptService', promptService)

type PromptRow = typeof promptTable.$inferSelect

function requirePrompt(id: string, row: PromptRow | undefined): Prompt {
  if (!row) throw DataApiErrorFactory.notFound('Prompt', id)
  return rowToPrompt(row)
}

function rowToPrompt(row: PromptRow): Prompt {
  const { id, title, content, orderKey } = row
  return { id, title, content, orderKey, ...timesOf(row) }
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([{ endpoint: '/prompts', kind, entityIds }])
}

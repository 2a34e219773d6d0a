import { z } from 'zod'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('DataApi:KnowledgeItemService')

/** The place of an item in the list of its base. */
const CursorSchema = z.object({
  /** Directories have 0 and come first. */
  directoryRank: z.literal([0, 1]),
  createdAt: z.number(),
  id: z.string().min(1),
})
type KnowledgeItemListCursor = z.infer<typeof CursorSchema>

export function encodeKnowledgeItemListCursor({
  directoryRank,
  createdAt,
  id,
}: KnowledgeItemListCursor): string {
  return Buffer.from(JSON.stringify({ directoryRank, createdAt, id })).toString('base64url')
}

/** Nothing, which is the first page, for whatever isn't a cursor of this list. */
export function decodeKnowledgeItemListCursor(
  cursor: string | undefined,
): KnowledgeItemListCursor | undefined {
  if (cursor === undefined) return undefined
  try {
    return CursorSchema.parse(JSON.parse(Buffer.from(cursor, 'base64url').toString()))
  } catch {
    // Someone else's text, so the list begins anew.
    logger.warn('Knowledge item cursor is unparseable; falling back to the first page', { cursor })
    return undefined
  }
}

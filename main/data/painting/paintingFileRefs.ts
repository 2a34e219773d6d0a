import type { PaintingFiles } from '@shared/data/painting'
import { eq, sql } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { isOneOf } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { paintingFileRefTable } from '../db/schema'
import { selectExistingFileEntryIdsTx } from '../message/messageFileRefs'

const logger = loggerService.withContext('DataApi:PaintingFileRefs')

type NewRef = typeof paintingFileRefTable.$inferInsert

/** Paintings without files are absent from the map. */
export function loadFilesForPaintings(
  db: DbOrTx,
  paintingIds: readonly string[],
): Map<string, PaintingFiles> {
  const filesOf = new Map<string, PaintingFiles>()
  if (paintingIds.length === 0) return filesOf
  const { sourceId, fileEntryId, role } = paintingFileRefTable
  const refs = db
    .select({ sourceId, fileEntryId, role })
    .from(paintingFileRefTable)
    .where(isOneOf(sourceId, paintingIds))
    // As they were written, which is the order in which they are shown.
    .orderBy(sql`rowid`)
    .all()
  for (const ref of refs) {
    const files = filesOf.get(ref.sourceId) ?? { output: [], input: [] }
    filesOf.set(ref.sourceId, files)
    if (ref.role === 'output' || ref.role === 'input') files[ref.role].push(ref.fileEntryId)
  }
  return filesOf
}

export function replacePaintingFilesTx(tx: Tx, paintingId: string, files: PaintingFiles | undefined): void {
  tx.delete(paintingFileRefTable).where(eq(paintingFileRefTable.sourceId, paintingId)).run()
  const rows = buildPaintingRefRowsFiltered(tx, paintingId, files, Date.now())
  if (rows.length > 0) tx.insert(paintingFileRefTable).values(rows).run()
}

/** A file that no longer exists is no reason to refuse the painting: its reference is left out. */
function buildPaintingRefRowsFiltered(
  tx: DbOrTx,
  paintingId: string,
  files: PaintingFiles | undefined,
  now: number,
): NewRef[] {
  const wanted = (['output', 'input'] as const).flatMap((role) =>
    [...new Set(files?.[role])].map((fileEntryId) => ({ fileEntryId, role })),
  )
  if (wanted.length === 0) return []
  const ids = new Set(wanted.map((ref) => ref.fileEntryId))
  const existing = selectExistingFileEntryIdsTx(tx, [...ids])
  const kept = wanted.filter((ref) => existing.has(ref.fileEntryId))
  if (kept.length < wanted.length) {
    logger.warn('Dropped painting file refs without matching file_entry', {
      paintingId,
      dropped: wanted.length - kept.length,
      total: ids.size,
    })
  }
  return kept.map((ref) => ({ ...ref, sourceId: paintingId, createdAt: now, updatedAt: now }))
}

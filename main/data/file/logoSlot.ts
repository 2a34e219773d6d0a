import type { LogoInput } from '@shared/data/provider'
import { eq } from 'drizzle-orm'

import { application } from '../../core/application'
import type { Tx } from '../db/DbService'
import type { miniAppLogoFileRefTable, providerLogoFileRefTable } from '../db/schema'

type LogoFileRefTable = typeof providerLogoFileRefTable | typeof miniAppLogoFileRefTable

/**
 * A record has one logo: an uploaded file, for which a reference stands in a table of its own, or a built-in
 * one, whose key stands in the row. Gives the new key for the row; nothing when the logo stays as it is.
 */
export function reconcileLogoSlotTx(
  tx: Tx,
  table: LogoFileRefTable,
  sourceId: string,
  logo: LogoInput | undefined,
): { logoKey: string | null } | undefined {
  if (!logo) return undefined
  clearLogoFileTx(tx, table, sourceId)
  if (logo.kind === 'file')
    tx.insert(table).values({ sourceId, fileEntryId: logo.fileId, role: 'logo' }).run()
  return { logoKey: logo.kind === 'key' ? logo.key : null }
}

export function clearLogoFileTx(tx: Tx, table: LogoFileRefTable, sourceId: string): void {
  tx.delete(table).where(eq(table.sourceId, sourceId)).run()
}

/** The address under which pages load an uploaded logo; none while the file manager isn't up. */
export function getLogoUrl(fileEntryId: string): string | undefined {
  return application.getReady('FileManager')?.getUrl(fileEntryId)
}

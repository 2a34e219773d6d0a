import type { CreatingBatchResult, MutatingBatchResult } from '@shared/ipc/file'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { loggerService } from '../../core/logger'
import { fileEntryService } from '../../data/file/FileEntryService'
import type { Tx } from '../../data/db/DbService'

const logger = loggerService.withContext('FileManager')

/** One after another; one that fails holds up none of the others. */
export async function createEach<Item>(
  items: readonly Item[],
  sourceRefOf: (item: Item, index: number) => string,
  create: (item: Item) => Promise<{ id: string }>,
): Promise<CreatingBatchResult> {
  const result: CreatingBatchResult = { succeeded: [], failed: [] }
  for (const [index, item] of items.entries()) {
    const sourceRef = sourceRefOf(item, index)
    try {
      const { id } = await create(item)
      result.succeeded.push({ id, sourceRef })
    } catch (error) {
      logger.warn('batch create item failed', { sourceRef }, error as Error)
      result.failed.push({ sourceRef, error: getErrorMessage(error) })
    }
  }
  return result
}

/** All in one transaction, except for those that fail. */
export function changeEach(
  ids: readonly string[],
  change: (tx: Tx, id: string) => void,
): MutatingBatchResult {
  return fileEntryService.withWriteTx((tx) => {
    const result: MutatingBatchResult = { succeeded: [], failed: [] }
    for (const id of new Set(ids)) {
      try {
        change(tx, id)
        result.succeeded.push(id)
      } catch (error) {
        logger.warn('batch op item failed', { id }, error as Error)
        result.failed.push({ id, error: getErrorMessage(error) })
      }
    }
    return result
  })
}

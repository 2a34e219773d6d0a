import { statfs } from 'node:fs/promises'
import path from 'node:path'

import { KnownError } from '@shared/errors/failureKinds'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { isDiskFull } from '../../core/fs'
import { getAppLanguage, t } from '../../core/i18n'
import { nearestExisting } from './relocation/places'

/** Disks hand out whole blocks, and folders take some as well. */
const SPACE_FACTOR = 1.1

class NotEnoughSpace extends KnownError {
  constructor(
    readonly required: number,
    readonly available: number,
  ) {
    super('disk_full', `Not enough free space: ${required} bytes are needed, ${available} are free`)
  }
}

/** Before so many bytes are copied to a place that needn't exist yet. */
export async function assertEnoughFreeSpace(target: string, bytes: number): Promise<void> {
  const { bsize, bavail } = await statfs((await nearestExisting(target)) ?? path.parse(target).root)
  const available = bsize * bavail
  const required = Math.ceil(bytes * SPACE_FACTOR)
  if (available < required) throw new NotEnoughSpace(required, available)
}

/** Why data couldn't be copied, for windows that show texts of the main process as they are. */
export function explainFailedCopy(error: unknown): string {
  if (error instanceof NotEnoughSpace) {
    const { required, available } = error
    return t('disk.too_little', {
      needed: formatSize(required, 'ceil'),
      free: formatSize(available, 'floor'),
    })
  }
  return isDiskFull(error) ? t('disk.full') : getErrorMessage(error)
}

/** Never so that both sizes look the same. */
function formatSize(bytes: number, roundingMode: 'ceil' | 'floor'): string {
  const isLarge = bytes >= 1024 ** 3
  const unit = isLarge ? 'gigabyte' : 'megabyte'
  const options = { style: 'unit', unit, roundingMode, maximumFractionDigits: isLarge ? 1 : 0 } as const
  return new Intl.NumberFormat(getAppLanguage(), options).format(bytes / 1024 ** (isLarge ? 3 : 2))
}

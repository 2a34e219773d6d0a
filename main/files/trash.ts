import { rm } from 'node:fs/promises'
import path from 'node:path'

import { desktop, dialogs } from '@runtime'

import { KnownError } from '@shared/errors/failureKinds'

import { isNodeError } from '../core/fs'
import { t } from '../core/i18n'

/** Where there is no trash, the person is asked whether it is to go for good; false when it did. */
export async function moveToTrash(target: string): Promise<boolean> {
  try {
    await desktop.trashItem(target)
    return true
  } catch (error) {
    if (!isNodeError(error, 'ENOTRASH')) throw error
    const { response } = await dialogs.showMessageBox({
      type: 'warning',
      message: t('dialog.no_trash.message', { name: path.basename(target) }),
      detail: t('dialog.no_trash.detail'),
      buttons: [t('dialog.words.cancel'), t('dialog.no_trash.delete')],
      defaultId: 0,
      cancelId: 0,
    })
    if (response === 0) throw new KnownError('not_deleted', 'The person has kept it', { cause: error })
    await rm(target, { recursive: true, maxRetries: 5 })
    return false
  }
}

import { type AppWindow, dialogs } from '@runtime'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import { canonicalUserData } from './installation'
import { type ResetOperation, writeMarker } from './resetMarker'

/** Asks the user first. */
export async function requestDataReset(parent?: AppWindow): Promise<void> {
  const { response } = await dialogs.showMessageBox(
    {
      type: 'warning',
      message: t('dialog.data_reset.title'),
      detail: t('dialog.data_reset.message'),
      buttons: [t('dialog.data_reset.cancel'), t('dialog.data_reset.confirm')],
      defaultId: 0,
      cancelId: 0,
    },
    parent,
  )
  if (response === 1) stageDataReset('full_reset')
}

/**
 * Leaves the order for the next start and brings it about. Once the order is written there is no way back; when it
 * can't be written, this fails and nothing has changed. What the pages have stored goes with the browser's profile.
 */
function stageDataReset(operation: ResetOperation): void {
  writeMarker({
    version: 1,
    status: 'pending',
    requestedAt: new Date().toISOString(),
    canonicalPath: canonicalUserData(),
    operation,
  })
  void application.restart()
}

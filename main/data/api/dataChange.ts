import type { DataChangeEffect } from '@shared/data/api'
import { IpcChannel } from '@shared/ipc/IpcChannel'

import { application } from '../../core/application'

/**
 * Tells every open window which answers are out of date. Call it after the transaction has committed; before
 * there are windows it does nothing.
 */
export function notifyDataApiDataChange(effects: DataChangeEffect[]): void {
  if (effects.length === 0) return
  application.getReady('WindowManager')?.broadcast(IpcChannel.DataApi_DataChanged, effects)
}

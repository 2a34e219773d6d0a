import type { HandlersOf } from '@shared/ipc/define'
import { IpcError } from '@shared/ipc/IpcError'
import type { userDataRoutes } from '@shared/ipc/userData'

import { application } from '../../core/application'
import { callingWindow } from '../windows/callingWindow'
import { RelocationValidationError } from './relocation/RelocationValidationError'
import { inspectUserDataRelocationTarget, requestUserDataRelocation } from './relocation/request'
import { requestDataReset } from './requestDataReset'

export const userDataHandlers: HandlersOf<typeof userDataRoutes> = {
  'app.data_reset.request': (_, context) => requestDataReset(callingWindow(context).window),
  'app.user_data_relocation.inspect': ({ path }) => inspectUserDataRelocationTarget(path),
  'app.user_data_relocation.request': async ({ path, copy }) => {
    try {
      await requestUserDataRelocation(path, copy)
    } catch (error) {
      if (!(error instanceof RelocationValidationError)) throw error
      throw new IpcError(error.reason, error.message)
    }
    void application.restart()
  },
}

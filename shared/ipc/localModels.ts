import { z } from 'zod'

import { LOCAL_MODEL_KINDS, type LocalModelKind, type LocalModelStatusInfo } from '../data/localModel'
import { defineRoute, nothing } from './define'

const input = z.strictObject({ model: z.enum(LOCAL_MODEL_KINDS) })

export const localModelRoutes = {
  'local_model.get_status': defineRoute({ input, output: z.custom<LocalModelStatusInfo>() }),
  /** Returns when the download has ended. A second request during a download waits for the same one. */
  'local_model.download': defineRoute({ input, output: z.enum(['ready', 'cancelled']) }),
  'local_model.cancel_download': defineRoute({ input, output: nothing }),
  /** Returns false while the model is in use. */
  'local_model.remove': defineRoute({ input, output: z.object({ removed: z.boolean() }) }),
}

export interface LocalModelEvents {
  'local_model.download_progress': { model: LocalModelKind; percent: number } & LocalModelStatusInfo
}

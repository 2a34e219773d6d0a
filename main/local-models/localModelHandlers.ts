import type { HandlersOf } from '@shared/ipc/define'
import type { localModelRoutes } from '@shared/ipc/localModels'

import { localModelDownloads } from './LocalModelDownloadService'

export const localModelHandlers: HandlersOf<typeof localModelRoutes> = {
  'local_model.get_status': ({ model }) => localModelDownloads[model].getStatusInfo(),
  'local_model.download': ({ model }) => localModelDownloads[model].download(),
  'local_model.cancel_download': ({ model }) => localModelDownloads[model].cancel(),
  'local_model.remove': async ({ model }) => ({ removed: await localModelDownloads[model].remove() }),
}

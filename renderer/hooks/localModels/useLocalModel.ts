import type { LocalModelKind } from '@shared/data/localModel'
import { useCallback } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'

import { useIpcQuery } from '../useIpcQuery'

/** A model that runs on this computer: its download status, and functions to download and remove it. */
export function useLocalModel(model: LocalModelKind) {
  const { data: info } = useIpcQuery(
    'local_model.get_status',
    { model },
    {
      follow: 'local_model.download_progress',
      take: (known, news) => (news.model === model ? news : known),
    },
  )
  const { status = 'not_downloaded', percent = 0, errorCode } = info ?? {}
  return {
    status,
    /** false until the main process has reported the status. */
    isStatusResolved: info !== undefined,
    percent,
    errorCode,
    /** Resolves when the download ends, also when it is cancelled. */
    download: useCallback(() => ipcApi.request('local_model.download', { model }), [model]),
    cancel: useCallback(() => ipcApi.request('local_model.cancel_download', { model }), [model]),
    remove: useCallback(() => ipcApi.request('local_model.remove', { model }), [model]),
  }
}

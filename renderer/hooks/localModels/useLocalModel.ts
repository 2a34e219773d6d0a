import type { LocalModelKind, LocalModelStatusInfo } from '@shared/data/localModel'
import { useCallback, useEffect, useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { useIpcOn } from '../useIpcOn'

const logger = loggerService.withContext('useLocalModel')

/** A model that runs on this computer: whether it is here, and the way to get it or to be rid of it. */
export function useLocalModel(model: LocalModelKind) {
  const [info, setInfo] = useState<LocalModelStatusInfo>()
  useIpcOn('local_model.download_progress', (event) => {
    if (event.model === model) setInfo(event)
  })
  useEffect(() => {
    ipcApi.request('local_model.get_status', { model }).then(
      // An event that came meanwhile is newer.
      (found) => setInfo((now) => now ?? found),
      (error: unknown) => logger.error('Failed to learn the state of a local model', { model, error }),
    )
  }, [model])
  const { status = 'not_downloaded', percent = 0, errorCode } = info ?? {}
  return {
    status,
    /** False until the main process has said something. */
    isStatusResolved: info !== undefined,
    percent,
    errorCode,
    /** Ends with the download; one that was called off is no failure. */
    download: useCallback(() => ipcApi.request('local_model.download', { model }), [model]),
    cancel: useCallback(() => ipcApi.request('local_model.cancel_download', { model }), [model]),
    remove: useCallback(() => ipcApi.request('local_model.remove', { model }), [model]),
  }
}

import { useEffect, useState } from 'react'

import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('Window')

/** What the main process wants this window for; null while there is nothing. */
export function useWindowInitData<InitData>(): InitData | null {
  const [initData, setInitData] = useState<InitData | null>(null)
  const take = (next: unknown) => next != null && setInitData(next as InitData)
  useIpcOn('window.reused', take)
  useEffect(() => {
    // From now on the main process sends events: every listener of the page is there by now.
    ipcApi
      .request('window.get_init_data')
      .then(take, (error: unknown) => logger.error('Failed to read what the window is for', error))
  }, [])
  return initData
}

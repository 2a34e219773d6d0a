import { useEffect, useState } from 'react'

import { loggerService } from '@renderer/services/LoggerService'
import { type RelocationProgress, UserDataRelocationIpcChannels } from '@shared/ipc/userData'

const logger = loggerService.withContext('Relocation')

/** How far the move has come; nothing until the main process has said so. */
export function useRelocationProgress(): { progress: RelocationProgress | undefined; restart: () => void } {
  const [progress, setProgress] = useState<RelocationProgress>()

  useEffect(() => {
    const { ipc } = window.runtime
    let hasHeard = false
    const stop = ipc.on(UserDataRelocationIpcChannels.Progress, (_event, news: RelocationProgress) => {
      hasHeard = true
      setProgress(news)
    })
    ipc.invoke<RelocationProgress | undefined>(UserDataRelocationIpcChannels.GetProgress).then(
      // An answer that comes after a message is older than it.
      (first) => first && !hasHeard && setProgress(first),
      (error: unknown) => logger.error('Failed to read initial userData relocation progress', error),
    )
    return stop
  }, [])

  return { progress, restart }
}

/** The main process then ends this window with itself. */
function restart(): void {
  window.runtime.ipc
    .invoke(UserDataRelocationIpcChannels.Restart)
    .catch((error: unknown) => logger.error('Failed to restart after userData relocation', error))
}

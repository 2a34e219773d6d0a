import type { TerminalEntry } from '@shared/ipc/codingTools'
import { useEffect, useState } from 'react'

import { isMac, isWin } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useAvailableTerminals')

/** Empty where the desktop has a choice of its own. */
export function useAvailableTerminals(): readonly TerminalEntry[] {
  const [terminals, setTerminals] = useState<readonly TerminalEntry[]>([])
  useEffect(() => {
    if (!isMac && !isWin) return
    let isWanted = true
    ipcApi.request('code_cli.get_available_terminals').then(
      (found) => isWanted && setTerminals(found),
      (error: unknown) => logger.error('Failed to load available terminals:', error),
    )
    return () => {
      isWanted = false
    }
  }, [])
  return terminals
}

import type { McpPrompt, McpResource } from '@shared/ipc/mcp'
import { useEffect, useState } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('McpSettings')

interface Offers {
  prompts: readonly McpPrompt[]
  resources: readonly McpResource[]
  version: string | null
}

const NOTHING: Offers = Object.freeze({ prompts: [], resources: [], version: null })

/** What a server has besides its tools; nothing while it isn't connected. */
export function useOffers(serverId: string, isConnected: boolean): Offers {
  const [offers, setOffers] = useState(NOTHING)
  useEffect(() => {
    if (!isConnected) return
    let isCurrent = true
    const ask = async () => {
      const [prompts, resources, version] = await Promise.all([
        ipcApi.request('mcp.server.list_prompts', { serverId }),
        ipcApi.request('mcp.server.list_resources', { serverId }),
        ipcApi.request('mcp.server.get_version', { serverId }),
      ])
      if (isCurrent) setOffers({ prompts, resources, version })
    }
    ask().catch((error: unknown) => logger.warn('Failed to read what a server offers', error))
    return () => void (isCurrent = false)
  }, [serverId, isConnected])
  return isConnected ? offers : NOTHING
}

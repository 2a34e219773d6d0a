import { getMcpServerTitleKey } from '@shared/data/mcp/builtinServers'
import { useCallback } from 'react'
import { useTranslation } from 'react-i18next'

/** Returns a function for the display name of an MCP server, which is translated for built-in ones. */
export function useMcpServerTitle(): (serverName: string) => string {
  const { t } = useTranslation()
  return useCallback(
    (serverName) => {
      const key = getMcpServerTitleKey(serverName)
      return key ? t(key) : serverName
    },
    [t],
  )
}

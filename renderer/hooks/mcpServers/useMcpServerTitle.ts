import { getMcpServerTitleKey } from '@shared/data/mcp/builtinServers'
import { useTranslation } from 'react-i18next'

/** What people call a server. */
export function useMcpServerTitle(): (serverName: string) => string {
  const { t } = useTranslation()
  return (serverName) => {
    const key = getMcpServerTitleKey(serverName)
    return key ? t(key) : serverName
  }
}

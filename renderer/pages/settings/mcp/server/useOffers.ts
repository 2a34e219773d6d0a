import { useIpcQuery } from '@renderer/hooks/useIpcQuery'

const NONE: readonly never[] = []

/** What a server has besides its tools; nothing while it isn't connected. */
export function useOffers(serverId: string, isConnected: boolean) {
  const server = { serverId }
  const { data: prompts = NONE } = useIpcQuery('mcp.server.list_prompts', server, { enabled: isConnected })
  const { data: resources = NONE } = useIpcQuery('mcp.server.list_resources', server, {
    enabled: isConnected,
  })
  const { data: version } = useIpcQuery('mcp.server.get_version', server, { enabled: isConnected })
  return { prompts, resources, version }
}

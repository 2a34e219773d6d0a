import type { CreateMcpServer, McpServerRecord, UpdateMcpServer } from '@shared/data/mcp'
import { useMemo } from 'react'

import { useMutation, useQuery } from '../dataApi'

const NO_SERVERS: readonly McpServerRecord[] = Object.freeze([])

/** The MCP servers that the user has set up, with their secrets masked; empty while they load. */
export function useMcpServers({ enabled = true }: { enabled?: boolean } = {}) {
  const { data, isLoading, error, refetch } = useQuery('/mcp-servers', { enabled })
  return { mcpServers: data?.items ?? NO_SERVERS, isLoading, error, refetch }
}

/** One MCP server with all its data, including its secrets. */
export function useMcpServer(id: string) {
  const { data, isLoading, error, refetch } = useQuery('/mcp-servers/:id', {
    params: { id },
    enabled: id !== '',
  })
  return { server: data, isLoading, error, refetch }
}

/** Functions that change MCP servers. They reject with the data API's error and are stable between renders. */
export function useMcpServerMutations() {
  const refresh = ['/mcp-servers', '/mcp-servers/*']
  const { trigger: create } = useMutation('POST', '/mcp-servers', { refresh })
  const { trigger: update } = useMutation('PATCH', '/mcp-servers/:id', { refresh })
  const { trigger: remove } = useMutation('DELETE', '/mcp-servers/:id', { refresh: ['/mcp-servers'] })
  return useMemo(
    () => ({
      createMcpServer: (body: CreateMcpServer): Promise<McpServerRecord> => create({ body }),
      updateMcpServer: (id: string, body: UpdateMcpServer): Promise<McpServerRecord> =>
        update({ params: { id }, body }),
      deleteMcpServer: (id: string) => remove({ params: { id } }),
    }),
    [create, update, remove],
  )
}

import { useCallback, useMemo } from 'react'

import { useMcpServers } from '@renderer/hooks/mcpServers'
import { useMutation } from '@renderer/hooks/dataApi'
import { useSharedCacheSelector } from '@renderer/hooks/useCache'
import { loggerService } from '@renderer/services/LoggerService'

import { findAskingTool, isToolAutoApproved, type McpKnowledge } from './mcpApproval'
import type { ToolDescriptor } from './toolResponse'

const logger = loggerService.withContext('useMcpAutoApproval')

function useMcpKnowledge(enabled = true): McpKnowledge {
  const { mcpServers: servers } = useMcpServers({ enabled })
  const catalogue = useSharedCacheSelector(
    servers.map(({ id }) => `mcp.tools.${id}` as const),
    (lists) => lists.flatMap((tools) => tools ?? []),
  )
  return useMemo(() => ({ servers, catalogue }), [servers, catalogue])
}

/** Says of tools of MCP servers whether they run without asking. */
export function useIsToolAutoApproved(): (tool: ToolDescriptor) => boolean {
  const known = useMcpKnowledge()
  return useCallback((tool) => isToolAutoApproved(known, tool), [known])
}

/** Lets a tool of an MCP server run without asking from now on; undefined where that isn't for the user to say here. */
export function useMcpAutoApproval(tool: ToolDescriptor): (() => void) | undefined {
  const known = useMcpKnowledge(tool.type === 'mcp')
  const { trigger: update } = useMutation('PATCH', '/mcp-servers/:id', { refresh: ['/mcp-servers'] })
  const asking = tool.type === 'mcp' ? findAskingTool(known, tool) : undefined
  if (!asking) return undefined
  const { server, toolName } = asking
  return () => {
    const others = server.disabledAutoApproveTools!.filter((name) => name !== toolName)
    update({ params: { id: server.id }, body: { disabledAutoApproveTools: others } }).catch(
      (error: unknown) =>
        logger.warn('Failed to persist auto-approve for MCP tool', { serverId: server.id, toolName, error }),
    )
  }
}

import { useCallback } from 'react'

import { useMcpServers } from '@renderer/hooks/mcpServers'
import { useMutation } from '@renderer/hooks/dataApi'
import { loggerService } from '@renderer/services/LoggerService'

import { findAskingTool, isToolAutoApproved } from './mcpApproval'
import { getCallName, type ToolDescriptor } from './toolResponse'

const logger = loggerService.withContext('useMcpAutoApproval')

/** Says of tools of MCP servers whether they run without asking. */
export function useIsToolAutoApproved(): (tool: ToolDescriptor) => boolean {
  const { mcpServers } = useMcpServers()
  return useCallback((tool) => isToolAutoApproved(mcpServers, tool), [mcpServers])
}

/** Lets a tool of an MCP server run without asking from now on; undefined where that isn't for the user to say here. */
export function useMcpAutoApproval(tool: ToolDescriptor): (() => void) | undefined {
  const { mcpServers } = useMcpServers({ enabled: tool.type === 'mcp' })
  const { trigger: update } = useMutation('PATCH', '/mcp-servers/:id', { refresh: ['/mcp-servers'] })
  const asking = tool.type === 'mcp' ? findAskingTool(mcpServers, getCallName(tool)) : undefined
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

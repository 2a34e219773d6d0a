import { buildFunctionCallToolName, isFunctionCallToolNameForServer } from '@shared/ai/toolNames'
import type { McpServerRecord } from '@shared/data/mcp'

import { getCallName, type ToolDescriptor } from './toolResponse'

/** Whether the user is asked before a tool of an MCP server runs. A call names it in a form of its own. */

interface AskingTool {
  server: McpServerRecord
  /** As the server calls it. */
  toolName: string
}

/** The wish to be asked that stops this tool; undefined when there is none that could be taken back. */
export function findAskingTool(
  servers: readonly McpServerRecord[],
  callName: string,
): AskingTool | undefined {
  for (const server of servers) {
    const toolName = server.disabledAutoApproveTools?.find(
      (name) => buildFunctionCallToolName(server.name, name) === callName,
    )
    if (toolName !== undefined) return { server, toolName }
  }
  return undefined
}

export function isToolAutoApproved(servers: readonly McpServerRecord[], tool: ToolDescriptor): boolean {
  const callName = getCallName(tool)
  const server = servers.find(({ name }) => isFunctionCallToolNameForServer(name, callName))
  const isTrusted = server && (server.installSource !== 'protocol' || server.isTrusted === true)
  return Boolean(isTrusted) && !findAskingTool(servers, callName)
}

import { buildFunctionCallToolName, isFunctionCallToolNameForServer } from '@shared/ai/toolNames'
import type { McpCatalogTool, McpServerRecord } from '@shared/data/mcp'

import { getCallName, type ToolDescriptor } from './toolResponse'

/** Whether the user is asked before a tool of an MCP server runs. A call names it in a form of its own. */

interface AskingTool {
  server: McpServerRecord
  /** As the server calls it. */
  toolName: string
}

/** What is known of the servers. Their catalogue says whose tool a call means, since two could form the same name. */
export interface McpKnowledge {
  servers: readonly McpServerRecord[]
  catalogue: readonly Pick<McpCatalogTool, 'id' | 'name' | 'serverId'>[]
}

/** The wish to be asked that stops this tool; undefined when there is none that could be taken back. */
export function findAskingTool(
  { servers, catalogue }: McpKnowledge,
  callName: string,
): AskingTool | undefined {
  const listed = catalogue.find(({ id }) => id === callName)
  for (const server of servers) {
    const toolName = server.disabledAutoApproveTools?.find((name) =>
      listed
        ? listed.serverId === server.id && listed.name === name
        : buildFunctionCallToolName(server.name, name) === callName,
    )
    if (toolName !== undefined) return { server, toolName }
  }
  return undefined
}

export function isToolAutoApproved(known: McpKnowledge, tool: ToolDescriptor): boolean {
  const callName = getCallName(tool)
  const listed = known.catalogue.find(({ id }) => id === callName)
  const server = known.servers.find(({ id, name }) =>
    listed ? id === listed.serverId : isFunctionCallToolNameForServer(name, callName),
  )
  const isTrusted = server && (server.installSource !== 'protocol' || server.isTrusted === true)
  return Boolean(isTrusted) && !findAskingTool(known, callName)
}

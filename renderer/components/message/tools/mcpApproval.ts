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
export function findAskingTool(known: McpKnowledge, tool: ToolDescriptor): AskingTool | undefined {
  const server = findServer(known, tool)
  const listed = findListed(known, tool)
  const toolName = server?.disabledAutoApproveTools?.find((name) => {
    if (listed) return listed.name === name
    const nameForAgents = name.replace(/[^\w-]/g, '_')
    return (
      [name, nameForAgents].includes(tool.name) ||
      buildFunctionCallToolName(server.name, name) === getCallName(tool)
    )
  })
  return server && toolName !== undefined ? { server, toolName } : undefined
}

export function isToolAutoApproved(known: McpKnowledge, tool: ToolDescriptor): boolean {
  const server = findServer(known, tool)
  const isTrusted = server && (server.installSource !== 'protocol' || server.isTrusted === true)
  return Boolean(isTrusted) && !findAskingTool(known, tool)
}

const findListed = ({ catalogue }: McpKnowledge, tool: ToolDescriptor) =>
  catalogue.find(({ id }) => id === getCallName(tool))

/** Agents call a server by its id, chats by a name that is made of its own. */
function findServer(known: McpKnowledge, tool: ToolDescriptor): McpServerRecord | undefined {
  const serverId = findListed(known, tool)?.serverId ?? tool.serverId
  return (
    known.servers.find(({ id }) => id === serverId) ??
    known.servers.find(({ name }) => isFunctionCallToolNameForServer(name, getCallName(tool)))
  )
}

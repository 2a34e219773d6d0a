import { randomBytes } from 'node:crypto'

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { GetPromptResult, ReadResourceResult } from '@modelcontextprotocol/sdk/types.js'

import type { McpServerRecord } from '@shared/data/mcp'
import type { McpPrompt, McpResource } from '@shared/ipc/mcp'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { getServerLogger } from './logs/serverLogger'
import { getServerKey } from './serverKey'
import { withCache } from './withCache'

type UseServer = <Value>(server: McpServerRecord, fn: (client: Client) => Promise<Value>) => Promise<Value>

const LIST_TTL_MS = 3_600_000
const CONTENT_TTL_MS = 1_800_000

const loadRequests = () => import('./requests')

/** What servers offer besides tools: prompts and resources. */
export class Offers {
  constructor(private readonly use: UseServer) {}

  listPrompts(server: McpServerRecord): Promise<McpPrompt[]> {
    return this.list(server, 'prompts', async (client) => {
      const prompts = await (await loadRequests()).requestPrompts(client)
      return prompts.map((prompt) => ({ ...prompt, id: `p${newId()}`, ...ownerOf(server) }) as McpPrompt)
    })
  }

  listResources(server: McpServerRecord): Promise<McpResource[]> {
    return this.list(server, 'resources', async (client) => {
      const resources = await (await loadRequests()).requestResources(client)
      return resources.map((resource) => ({ ...resource, ...ownerOf(server) }) as McpResource)
    })
  }

  getPrompt(server: McpServerRecord, name: string, args?: Record<string, string>): Promise<GetPromptResult> {
    const key = `mcp:get_prompt:${getServerKey(server)}:${name}:${args ? JSON.stringify(args) : 'no-args'}`
    const ask = () => this.use(server, async (client) => client.getPrompt({ name, arguments: args }))
    return withCache(ask, () => key, CONTENT_TTL_MS, `[MCP] Prompt ${name} from ${server.name}`)()
  }

  getResource(server: McpServerRecord, uri: string): Promise<ReadResourceResult> {
    const logger = getServerLogger(server, { uri })
    const ask = async () => {
      logger.debug('Getting resource')
      try {
        const { contents } = await this.use(server, (client) => client.readResource({ uri }))
        return { contents: contents.map((content) => ({ ...content, ...ownerOf(server) })) }
      } catch (error) {
        logger.error('Failed to get resource', error)
        const reason = getErrorMessage(error)
        throw new Error(`Failed to get resource ${uri} from server: ${server.name}: ${reason}`, {
          cause: error,
        })
      }
    }
    const key = `mcp:get_resource:${getServerKey(server)}:${uri}`
    return withCache(ask, () => key, CONTENT_TTL_MS, `[MCP] Resource ${uri} from ${server.name}`)()
  }

  /** Many servers have none, and none is what a page shows of those that fail. */
  private async list<Item>(
    server: McpServerRecord,
    kind: 'prompts' | 'resources',
    ask: (client: Client) => Promise<Item[]>,
  ): Promise<Item[]> {
    const logger = getServerLogger(server)
    const askServer = async () => {
      logger.debug(`Listing ${kind}`)
      try {
        return await this.use(server, ask)
      } catch (error) {
        if ((await loadRequests()).isUnknownMethod(error)) return []
        throw error
      }
    }
    const key = `mcp:list_${kind}:${getServerKey(server)}`
    const prefix = `[MCP] ${kind === 'prompts' ? 'Prompts' : 'Resources'} from ${server.name}`
    try {
      return await withCache(askServer, () => key, LIST_TTL_MS, prefix)()
    } catch (error) {
      logger.error(`Failed to list ${kind}`, error)
      return []
    }
  }
}

const ownerOf = ({ id, name }: McpServerRecord) => ({ serverId: id, serverName: name })
const newId = () => randomBytes(16).toString('base64url').slice(0, 21)

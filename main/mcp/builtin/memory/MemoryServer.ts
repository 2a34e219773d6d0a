import type { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { ErrorCode } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'

import { getErrorMessage } from '@shared/utils/errorMessage'

import {
  createToolServer,
  defineTool,
  RequestError,
  type ServerTool,
  textResult,
} from '../../../ai/tools/toolServer'
import { loggerService } from '../../../core/logger'
import { EntitySchema, type KnowledgeGraphManager, RelationSchema } from './KnowledgeGraphManager'
import { borrowManager, getMemoryPath } from './sharedManagers'

const logger = loggerService.withContext('Mcp:Memory')

/** Gives models a memory that outlives the conversation. */
export class MemoryServer {
  readonly server: Server
  private readonly manager: Promise<KnowledgeGraphManager | undefined>

  constructor(memoryPath = '') {
    const { manager, giveBack } = borrowManager(getMemoryPath(memoryPath))
    this.manager = this._initializeManager(manager)
    this.server = this.setupRequestHandlers()
    this.server.onclose = giveBack
  }

  private async _initializeManager(
    creation: Promise<KnowledgeGraphManager>,
  ): Promise<KnowledgeGraphManager | undefined> {
    try {
      const manager = await creation
      logger.debug('KnowledgeGraphManager initialized successfully.')
      return manager
    } catch (error) {
      logger.error('Failed to initialize KnowledgeGraphManager:', error)
      return undefined
    }
  }

  private async _getManager(): Promise<KnowledgeGraphManager> {
    const manager = await this.manager
    if (manager) return manager
    const message = 'Memory server failed to initialize. Cannot process requests.'
    throw new RequestError(ErrorCode.InternalError, message)
  }

  private setupRequestHandlers(): Server {
    const tools = describeTools(() => this._getManager())
    const fail = (error: unknown) => {
      if (error instanceof RequestError) throw error
      return textResult(getErrorMessage(error), true)
    }
    return createToolServer('memory-server', tools, { version: '1.1.0', fail })
  }
}

const Names = z.array(z.string())

function describeTools(getManager: () => Promise<KnowledgeGraphManager>): ServerTool[] {
  const answer = async (ask: (manager: KnowledgeGraphManager) => unknown, done = '') =>
    JSON.stringify(await ask(await getManager()), null, 2) ?? done
  return [
    defineTool({
      name: 'create_entities',
      description:
        'Remember new entities: people, projects, things, each with a type and what is known of it. Those that exist already stay as they are. Answers the new ones.',
      input: z.object({ entities: z.array(EntitySchema) }),
      call: ({ entities }) => answer((manager) => manager.createEntities(entities)),
    }),
    defineTool({
      name: 'create_relations',
      description:
        'Remember how entities belong together, in the active voice: "Ada" "works at" "Acme". Both must exist. Answers the new relations.',
      input: z.object({ relations: z.array(RelationSchema) }),
      call: ({ relations }) => answer((manager) => manager.createRelations(relations)),
    }),
    defineTool({
      name: 'add_observations',
      description: 'Remember more about entities that exist. Answers what was new.',
      input: z.object({
        observations: z.array(z.object({ entityName: z.string(), contents: z.array(z.string()) })),
      }),
      call: ({ observations }) => answer((manager) => manager.addObservations(observations)),
    }),
    defineTool({
      name: 'delete_entities',
      description: 'Forget entities and all their relations.',
      input: z.object({ entityNames: Names }),
      call: ({ entityNames }) =>
        answer((manager) => manager.deleteEntities(entityNames), 'Entities deleted successfully'),
    }),
    defineTool({
      name: 'delete_observations',
      description: 'Forget single observations about entities. Their texts must be given exactly.',
      input: z.object({
        deletions: z.array(z.object({ entityName: z.string(), observations: z.array(z.string()) })),
      }),
      call: ({ deletions }) =>
        answer((manager) => manager.deleteObservations(deletions), 'Observations deleted successfully'),
    }),
    defineTool({
      name: 'delete_relations',
      description: 'Forget relations between entities.',
      input: z.object({ relations: z.array(RelationSchema) }),
      call: ({ relations }) =>
        answer((manager) => manager.deleteRelations(relations), 'Relations deleted successfully'),
    }),
    defineTool({
      name: 'read_graph',
      description: 'Read everything that is remembered: all entities and relations.',
      input: z.object({}),
      call: () => answer((manager) => manager.readGraph()),
    }),
    defineTool({
      name: 'search_nodes',
      description:
        'Find entities by a text in their name, type or observations. Answers them and the relations among them.',
      input: z.object({ query: z.string() }),
      call: ({ query }) => answer((manager) => manager.searchNodes(query)),
    }),
    defineTool({
      name: 'open_nodes',
      description: 'Read the entities with these names and the relations among them.',
      input: z.object({ names: Names }),
      call: ({ names }) => answer((manager) => manager.openNodes(names)),
    }),
  ]
}

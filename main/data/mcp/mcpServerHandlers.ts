import { mcpServerApi } from '@shared/data/api/mcpServers'
import type { McpServerRecord } from '@shared/data/mcp'

import { implementApi } from '../api/implementApi'
import { maskValues } from '../db/secretValues'
import { mcpServerService } from './McpServerService'

export const mcpServerHandlers = implementApi(mcpServerApi, {
  '/mcp-servers': {
    GET: ({ query }) => ({ items: mcpServerService.list(query).items.map(maskSecrets) }),
    POST: ({ body }) => mcpServerService.create(body),
  },
  '/mcp-servers/order:batch': { PATCH: ({ body }) => mcpServerService.reorderBatch(body.moves) },
  '/mcp-servers/:id': {
    GET: ({ params }) => mcpServerService.getById(params.id),
    PATCH: ({ params, body }) => mcpServerService.update(params.id, body),
    DELETE: ({ params }) => mcpServerService.delete(params.id),
  },
  '/mcp-servers/:id/order': { PATCH: ({ params, body }) => mcpServerService.reorder(params.id, body) },
})

function maskSecrets(server: McpServerRecord): McpServerRecord {
  const { env, headers } = server
  return {
    ...server,
    ...(env && { env: maskValues(env) }),
    ...(headers && { headers: maskValues(headers) }),
  }
}

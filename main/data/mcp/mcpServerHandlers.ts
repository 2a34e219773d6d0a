import { mcpServerApi } from '@shared/data/api/mcpServers'
import type { McpServerRecord } from '@shared/data/mcp'
import { secretsInAddresses } from '@shared/utils/addressSecrets'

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

/** An address says whether an offered server is there already; one that may hold a key is left out. */
function maskSecrets({
  args: _args,
  registryUrl: _registryUrl,
  ...server
}: McpServerRecord): McpServerRecord {
  const { baseUrl, env, headers } = server
  return {
    ...server,
    ...(baseUrl && { baseUrl: mayHoldKey(baseUrl) ? undefined : baseUrl }),
    ...(env && { env: maskValues(env) }),
    ...(headers && { headers: maskValues(headers) }),
  }
}

const mayHoldKey = (address: string): boolean =>
  !/^https?:\/\/[^?@]+$/.test(address) || secretsInAddresses(address).length > 0

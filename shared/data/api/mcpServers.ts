import { z } from 'zod'

import { CreateMcpServerSchema, type McpServerRecord, UpdateMcpServerSchema } from '../mcp'
import { answer, type ApiTable, nothing } from './define'
import { OrderBatchRequestSchema, OrderRequestSchema } from './order'

export const mcpServerApi = {
  '/mcp-servers': {
    /** Without possible secrets: the values of environment variables and headers are masked, arguments left out. */
    GET: {
      query: z.object({ isActive: z.boolean().optional() }),
      response: answer<{ items: McpServerRecord[] }>(),
    },
    POST: { body: CreateMcpServerSchema, response: answer<McpServerRecord>() },
  },
  '/mcp-servers/order:batch': { PATCH: { body: OrderBatchRequestSchema, response: nothing } },
  '/mcp-servers/:id': {
    /** With its secrets, for the page that edits the server. */
    GET: { response: answer<McpServerRecord>() },
    /** A masked value that is sent back keeps the stored one. */
    PATCH: { body: UpdateMcpServerSchema, response: answer<McpServerRecord>() },
    DELETE: { response: nothing },
  },
  '/mcp-servers/:id/order': { PATCH: { body: OrderRequestSchema, response: nothing } },
} satisfies ApiTable

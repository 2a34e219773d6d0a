import type { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { z } from 'zod'

import { createToolServer, defineTool } from '../../ai/tools/toolServer'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('Mcp:DiDi')

const SERVICE_URL = 'https://mcp.didichuxing.com/mcp-servers'

const text = (description: string) => z.string().describe(description)
const start = {
  from_lng: text('Longitude of the start'),
  from_lat: text('Latitude of the start'),
}
const end = {
  to_lng: text('Longitude of the destination'),
  to_lat: text('Latitude of the destination'),
}
const orderId = text('The number of the order')

/** Each is a tool of the service, under the same name; `fault` begins its line in the log. */
const RELAYED = [
  {
    name: 'maps_textsearch',
    description: 'Search places by keywords, to learn their coordinates',
    input: z.object({
      keywords: text('What to search for'),
      city: text('The city to search in'),
      location: text('Coordinates to search around, as "longitude,latitude"').optional(),
    }),
    fault: 'Maps text search error:',
  },
  {
    name: 'taxi_estimate',
    description:
      'Ask which rides there are and what they cost. Needed before an order; show the person the answer and let them choose.',
    input: z.object({
      ...start,
      from_name: text('Name of the start'),
      ...end,
      to_name: text('Name of the destination'),
    }),
    fault: 'Taxi estimate error:',
  },
  {
    name: 'taxi_create_order',
    description: 'Order a taxi. It costs money: only after the person has agreed to the ride and its price.',
    input: z.object({
      product_category: text('The kind of ride, from the estimate; several are separated by commas'),
      estimate_trace_id: text('The number of the estimate'),
      caller_car_phone: text('The phone number of the passenger').optional(),
    }),
    fault: 'Taxi create order error:',
  },
  {
    name: 'taxi_query_order',
    description: 'Ask how an order stands; without a number, the one that is open',
    input: z.object({ order_id: orderId.optional() }),
    fault: 'Taxi query order error:',
  },
  {
    name: 'taxi_get_driver_location',
    description: 'Ask where the driver of an order is',
    input: z.object({ order_id: orderId }),
    fault: 'Taxi get driver location error:',
  },
  {
    name: 'taxi_cancel_order',
    description: 'Cancel an order. It may cost money: only when the person wants it.',
    input: z.object({ order_id: orderId, reason: text('Why it is cancelled').optional() }),
    fault: 'Taxi cancel order error:',
  },
  {
    name: 'taxi_generate_ride_app_link',
    description: 'Make a link that opens the ride in the app of the service',
    input: z.object({
      ...start,
      ...end,
      product_category: text('The kind of ride; several are separated by commas').optional(),
    }),
    fault: 'Taxi generate ride app link error:',
  },
]

/** Hands the calls on to the service for taxi rides, with the person's own key. */
export class DiDiMcpServer {
  readonly server: Server

  constructor(
    private readonly apiKey = process.env['DIDI_API_KEY'] ?? '',
    private readonly baseUrl = SERVICE_URL,
  ) {
    if (!apiKey) logger.warn('DIDI_API_KEY environment variable is not set')
    const tools = RELAYED.map(({ name, description, input }) =>
      defineTool({
        name,
        description,
        input,
        call: async (given, { signal }) =>
          JSON.stringify(await this.callRemote(name, given, signal), null, 2),
      }),
    )
    const fail = (error: unknown, tool: string): never => {
      logger.error(RELAYED.find(({ name }) => name === tool)?.fault ?? `${tool}:`, error)
      throw error
    }
    this.server = createToolServer('didi-mcp-server', tools, { version: '0.1.0', fail })
  }

  private callRemote(name: string, given: object, signal: AbortSignal): Promise<unknown> {
    const filled = Object.entries(given).filter(([, value]) => value)
    return this.makeRequest('tools/call', { name, arguments: Object.fromEntries(filled) }, signal)
  }

  private async makeRequest(method: string, params: object, signal: AbortSignal): Promise<unknown> {
    const url = new URL(this.baseUrl)
    url.searchParams.set('key', this.apiKey)
    const response = await fetch(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ jsonrpc: '2.0', method, id: Date.now(), params }),
      signal,
    })
    if (!response.ok) throw new Error(`HTTP ${response.status}: ${await response.text()}`)
    const { result, error } = (await response.json()) as { result?: unknown; error?: unknown }
    if (error) throw new Error(`API Error: ${JSON.stringify(error)}`)
    return result
  }
}

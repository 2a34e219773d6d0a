import type { Server } from '@modelcontextprotocol/sdk/server/index.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'

import { getErrorMessage } from '@shared/utils/errorMessage'

import {
  createToolServer,
  defineTool,
  InvalidArgumentsError,
  textResult,
  UnknownToolError,
} from '../../ai/tools/toolServer'
import { localDay } from '../../core/localDay'

const API_HOST = 'https://api.search.brave.com'
const MAX_COUNT = 20

// ---- how often it may be asked ----------------------------------------------------------------------------------

/** A search for places asks three times. */
const RATE_LIMIT = { perSecond: 3, perMonth: 15_000 }
/** For all servers of this process, since they share the person's key. */
const requestCount = { second: 0, month: 0, lastReset: Date.now(), countedMonth: monthOf(new Date()) }

function checkRateLimit(): void {
  const now = new Date()
  if (now.getTime() - requestCount.lastReset > 1000) {
    Object.assign(requestCount, { second: 0, lastReset: now.getTime() })
  }
  if (monthOf(now) !== requestCount.countedMonth) {
    Object.assign(requestCount, { month: 0, countedMonth: monthOf(now) })
  }
  if (requestCount.second >= RATE_LIMIT.perSecond || requestCount.month >= RATE_LIMIT.perMonth) {
    throw new Error('Rate limit exceeded')
  }
  requestCount.second++
  requestCount.month++
}

function monthOf(time: Date): string {
  return localDay(time).slice(0, 7)
}

// ---- the service ------------------------------------------------------------------------------------------------

const text = z.string().nullish()
const WebAnswer = z.object({
  web: z
    .object({ results: z.array(z.object({ title: text, description: text, url: text })).nullish() })
    .nullish(),
  locations: z.object({ results: z.array(z.object({ id: text })).nullish() }).nullish(),
})

const Address = z
  .object({ streetAddress: text, addressLocality: text, addressRegion: text, postalCode: text })
  .nullish()
/** The service has changed the names of some of these. */
const Place = z.object({
  id: text,
  name: text,
  title: text,
  address: Address,
  postal_address: Address,
  phone: text,
  contact: z.object({ telephone: text }).nullish(),
  rating: z
    .object({
      ratingValue: z.number().nullish(),
      ratingCount: z.number().nullish(),
      reviewCount: z.number().nullish(),
    })
    .nullish(),
  priceRange: text,
  price_range: text,
  openingHours: z.array(z.string()).nullish(),
})
const PlacesAnswer = z.object({ results: z.array(Place).nullish() })
const DescriptionsAnswer = z.object({
  descriptions: z.record(z.string(), z.string()).nullish(),
  results: z.array(z.object({ id: z.string(), description: z.string() })).nullish(),
})

class BraveApi {
  constructor(
    private readonly apiKey: string,
    private readonly apiHost: string,
  ) {}

  async performWebSearch(query: string, count = 10, offset = 0, signal?: AbortSignal): Promise<string> {
    const wishes = { q: query, count: `${Math.min(count, MAX_COUNT)}`, offset: `${offset}` }
    const { web } = await this.ask('web/search', Object.entries(wishes), WebAnswer, signal)
    return (web?.results ?? [])
      .map(({ title, description, url }) =>
        [`Title: ${title ?? ''}`, `Description: ${description ?? ''}`, `URL: ${url ?? ''}`].join('\n'),
      )
      .join('\n\n')
  }

  async performLocalSearch(query: string, count = 5, signal?: AbortSignal): Promise<string> {
    const wishes = {
      q: query,
      search_lang: 'en',
      result_filter: 'locations',
      count: `${Math.min(count, MAX_COUNT)}`,
    }
    const { locations } = await this.ask('web/search', Object.entries(wishes), WebAnswer, signal)
    const ids = (locations?.results ?? []).flatMap(({ id }) => id || [])
    if (ids.length === 0) return this.performWebSearch(query, count, 0, signal)
    const wanted = ids.map((id): [string, string] => ['ids', id])
    const [places, descriptions] = await Promise.all([
      this.ask('local/pois', wanted, PlacesAnswer, signal),
      this.ask('local/descriptions', wanted, DescriptionsAnswer, signal),
    ])
    return formatLocalResults(places, descriptions)
  }

  private async ask<Schema extends z.ZodType>(
    path: string,
    query: [string, string][],
    schema: Schema,
    signal?: AbortSignal,
  ): Promise<z.output<Schema>> {
    checkRateLimit()
    const url = `${this.apiHost}/res/v1/${path}?${new URLSearchParams(query).toString()}`
    const headers = {
      Accept: 'application/json',
      'Accept-Encoding': 'gzip',
      'X-Subscription-Token': this.apiKey,
    }
    const response = await fetch(url, { headers, signal })
    if (response.ok) return schema.parse(await response.json())
    const { status, statusText } = response
    throw new Error(`Brave API error: ${status} ${statusText}\n${await response.text()}`)
  }
}

function formatLocalResults(
  { results: places }: z.output<typeof PlacesAnswer>,
  { descriptions, results: described }: z.output<typeof DescriptionsAnswer>,
): string {
  const texts = new Map([
    ...Object.entries(descriptions ?? {}),
    ...(described ?? []).map(({ id, description }): [string, string] => [id, description]),
  ])
  const blocks = (places ?? []).map((place) => {
    const address = place.address ?? place.postal_address
    const parts = [
      address?.streetAddress,
      address?.addressLocality,
      address?.addressRegion,
      address?.postalCode,
    ]
    const { ratingValue, ratingCount, reviewCount } = place.rating ?? {}
    return `Name: ${place.name ?? place.title ?? ''}
Address: ${parts.filter(Boolean).join(', ') || 'N/A'}
Phone: ${place.phone || place.contact?.telephone || 'N/A'}
Rating: ${ratingValue ?? 'N/A'} (${ratingCount ?? reviewCount ?? 0} reviews)
Price Range: ${place.priceRange || place.price_range || 'N/A'}
Hours: ${place.openingHours?.join(', ') || 'N/A'}
Description: ${texts.get(place.id ?? '') || 'No description available'}
`
  })
  return blocks.join('\n---\n') || 'No local results found'
}

// ---- the server -------------------------------------------------------------------------------------------------

const describeArguments = (count: number) =>
  z.object({
    query: z.string().describe('What to search for'),
    count: z.number().min(1).default(count).describe(`How many results are wanted, at most ${MAX_COUNT}`),
  })

/** Searches the web and places with the person's own key. */
export class BraveSearchServer {
  readonly server: Server

  constructor(apiKey: string | undefined, apiHost = API_HOST) {
    if (!apiKey) throw new Error('BRAVE_API_KEY is required for Brave Search MCP server')
    const api = new BraveApi(apiKey, apiHost)
    const tools = [
      defineTool({
        name: 'brave_web_search',
        description:
          'Searches the web with Brave: news, articles, facts, whatever pages tell. Answers title, description and address of each result.',
        input: describeArguments(10),
        call: ({ query, count }, { signal }) => api.performWebSearch(query, count, 0, signal),
      }),
      defineTool({
        name: 'brave_local_search',
        description:
          'Searches places with Brave: businesses, restaurants, services near somewhere. Answers address, phone, rating and opening hours; where it knows no place, results of the web.',
        input: describeArguments(5),
        call: ({ query, count }, { signal }) => api.performLocalSearch(query, count, signal),
      }),
    ]
    this.server = createToolServer('brave-search-server', tools, { version: '0.1.0', fail })
  }
}

function fail(error: unknown, tool: string): CallToolResult {
  if (error instanceof UnknownToolError) return textResult(`Unknown tool: ${tool}`, true)
  const isUnclear = error instanceof InvalidArgumentsError
  return textResult(`Error: ${isUnclear ? `Invalid arguments for ${tool}` : getErrorMessage(error)}`, true)
}

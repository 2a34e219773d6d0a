import type { Tool } from 'ai'
import { z } from 'zod'

import type { WebLookupResult } from '@shared/ai/webLookup'
import type { WebSearchCapability } from '@shared/data/preference'

import { application } from '../../../core/application'
import { type WebLookupFailure, webLookupNote } from '../../../web/search/lookupFailure'
import { fetchWeb, searchWeb } from '../../../web/search/lookups'
import { makeEntitiesCodec } from '../../context/codecs'
import { type TerminalToolFailure, trustTerminalFailure } from '../../core/stopConditions'
import { withSpanFunc } from '../../observability/spans'
import { getToolCallContext } from '../requestContext'
import type { ToolEntry } from '../ToolRegistry'

type WebLookupOutput = WebLookupResult[] | WebLookupFailure

const webSearchInputSchema = z.object({ query: z.string().describe('What to search for') })

const webFetchInputSchema = z.object({
  urls: z.array(z.string()).min(1).max(20).describe('Addresses of the pages, beginning with https://'),
})

/** A turn ends with a failure that only the user can put right. */
const answer = (output: WebLookupOutput): WebLookupOutput =>
  'terminal' in output ? trustTerminalFailure(output as WebLookupFailure & TerminalToolFailure) : output

const traced = <Wanted>(
  look: (wanted: Wanted, signal?: AbortSignal) => Promise<WebLookupOutput>,
  wanted: Wanted,
  signal?: AbortSignal,
): Promise<WebLookupOutput> =>
  withSpanFunc<[Wanted], WebLookupOutput>('WebSearch', 'WebSearch', (it) => look(it, signal), [wanted])

/** Also for agents, whose tools of these names do the same. */
export function webLookupModelOutput(output: WebLookupOutput) {
  if (!Array.isArray(output)) {
    return { type: 'error-text' as const, value: `${output.error}\n\n${webLookupNote(output)}` }
  }
  if (output.length === 0) return { type: 'text' as const, value: 'Nothing was found.' }
  return { type: 'json' as const, value: output.map((result) => ({ ...result })) }
}

export const webSearchTool = {
  description:
    'Search the web for current information. Returns pages with an `id`, their title, address and text. Cite a result that you use as [cite:ID] with its exact id.',
  inputSchema: webSearchInputSchema,
  execute: async ({ query }, options) =>
    answer(await traced(searchWeb, query, getToolCallContext(options).request.abortSignal)),
  toModelOutput: ({ output }) => webLookupModelOutput(output),
} satisfies Tool<z.infer<typeof webSearchInputSchema>, WebLookupOutput>

export const webFetchTool = {
  description:
    'Read web pages whose addresses you know, from the user or from a search. Returns their readable text with an `id` each. Cite a page that you use as [cite:ID] with its exact id.',
  inputSchema: webFetchInputSchema,
  execute: async ({ urls }, options) =>
    answer(await traced(fetchWeb, urls, getToolCallContext(options).request.abortSignal)),
  toModelOutput: ({ output }) => webLookupModelOutput(output),
} satisfies Tool<z.infer<typeof webFetchInputSchema>, WebLookupOutput>

const canServe = (capability: WebSearchCapability) => () =>
  application.get('WebSearchService').canServe(capability)

export const createWebSearchToolEntry = (): ToolEntry => ({
  name: 'web_search',
  namespace: 'web',
  description: 'Search the web for current information',
  defer: 'auto',
  tool: webSearchTool,
  codec: makeEntitiesCodec({ contentKey: 'content' }),
  isReady: canServe('searchKeywords'),
  applies: ({ webToolRoutes }) => webToolRoutes.webSearch === 'client',
})

export const createWebFetchToolEntry = (): ToolEntry => ({
  name: 'web_fetch',
  namespace: 'web',
  description: 'Fetch readable content from known web page URLs',
  defer: 'auto',
  tool: webFetchTool,
  codec: makeEntitiesCodec({ contentKey: 'content' }),
  isReady: canServe('fetchUrls'),
  applies: ({ webToolRoutes }) => webToolRoutes.webFetch === 'client',
})

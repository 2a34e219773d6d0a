import type { Tool } from 'ai'
import { z } from 'zod'

import { withoutTrailingSlashes } from '@shared/data/provider'
import { isRecord } from '@shared/utils/isRecord'

import type { ProviderSettings } from './providerSettings'

/** Moonshot's own web search: its models call a tool whose work the application asks the service to do. */

const SEARCH_URI = 'moonshot/web-search:latest'
const SEARCH_FUNCTION = 'web_search'

const inputSchema = z.object({ query: z.string().describe('What to search for') })
type Query = z.infer<typeof inputSchema>

export const createKimiWebSearchTool = (search: (input: Query) => Promise<string>): Tool<Query, string> => ({
  description: 'Search the web for information',
  inputSchema,
  execute: (input) => search(input),
})

export const searchWithMoonshot =
  (settings: FiberSettings) =>
  (input: Query): Promise<string> =>
    runFormulaFiber(settings, SEARCH_URI, SEARCH_FUNCTION, input)

type FiberSettings = Pick<ProviderSettings, 'baseURL' | 'apiKey' | 'fetch'>

async function runFormulaFiber(
  { baseURL = '', apiKey = '', fetch: ask = fetch }: FiberSettings,
  uri: string,
  name: string,
  args: Record<string, unknown> = {},
): Promise<string> {
  const response = await ask(`${withoutTrailingSlashes(baseURL)}/formulas/${uri}/fibers`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${apiKey}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ name, arguments: JSON.stringify(args) }),
  })
  const body: unknown = await response.json().catch(() => ({}))
  const { status, context: given, error } = isRecord(body) ? body : {}
  const context = isRecord(given) ? given : {}
  // Some results are for the model's eyes only.
  const output = context['output'] || context['encrypted_output']
  if (status === 'succeeded' && typeof output === 'string' && output) return output
  const reason = error ?? context['error'] ?? context['output']
  throw new Error(
    typeof reason === 'string' ? reason || 'unknown error' : (JSON.stringify(reason) ?? 'unknown error'),
  )
}

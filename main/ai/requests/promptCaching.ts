import type {
  LanguageModelV4CallOptions,
  LanguageModelV4Message,
  SharedV4ProviderOptions,
} from '@ai-sdk/provider'

import { hasVolatilePromptVariables } from '@shared/ai/promptVariables'
import type { Assistant } from '@shared/data/assistant'
import type { Provider } from '@shared/data/provider'

import { estimateTokenCount } from '@shared/ai/tokenEstimate'

/**
 * Claude keeps the beginning of a request for the next one, up to the places that the request marks. A marker is worth
 * its price only behind a long beginning that comes again.
 */

/** What one request may carry. */
const MAX_BREAKPOINTS = 4
const CACHE_CONTROL = { type: 'ephemeral' }

function resolveAnthropicCacheSettings({ settings }: Pick<Provider, 'settings'>) {
  const {
    enabled = true,
    tokenThreshold = 1024,
    cacheSystemMessage = true,
    cacheLastNMessages = 2,
  } = settings.cacheControl ?? {}
  return { enabled: enabled && tokenThreshold > 0, tokenThreshold, cacheSystemMessage, cacheLastNMessages }
}

type CallParams = LanguageModelV4CallOptions
type Tools = NonNullable<CallParams['tools']>

/** Asks before each marker whether another one fits. */
function breakpointBudget(): () => boolean {
  let left = MAX_BREAKPOINTS
  return () => left-- > 0
}

export function transformAnthropicCacheParams(
  params: CallParams,
  provider: Pick<Provider, 'settings'>,
  assistant?: Pick<Assistant, 'prompt'>,
): CallParams {
  const settings = resolveAnthropicCacheSettings(provider)
  const { enabled, tokenThreshold, cacheSystemMessage, cacheLastNMessages } = settings
  if (!enabled || params.prompt.length === 0) return params

  const prompt = [...params.prompt]
  const mayMark = breakpointBudget()
  const isVolatile = hasVolatilePromptVariables(assistant?.prompt ?? '')
  const tools = sortToolsForCache(params.tools)
  const { tokens: toolTokens, lastFunction } = estimateToolsPrefix(tools)
  let sum = toolTokens
  const tokensUpTo = prompt.map((message) => (sum += estimateContentTokens(message.content)))

  if (cacheSystemMessage && !isVolatile) {
    const system = prompt.findIndex(({ role }, at) => role === 'system' && tokensUpTo[at]! >= tokenThreshold)
    if (system >= 0 && mayMark()) prompt[system] = withCacheProviderOptions(prompt[system]!)
  }
  if (lastFunction >= 0 && toolTokens >= tokenThreshold && mayMark()) {
    tools![lastFunction] = withCacheProviderOptions(
      tools![lastFunction] as { providerOptions?: never } & Tools[0],
    )
  }
  if (!isVolatile) {
    let marked = 0
    for (let at = prompt.length - 1; at >= 0 && marked < cacheLastNMessages; at -= 1) {
      const message = prompt[at]!
      const isWorthIt = message.role !== 'system' && tokensUpTo[at]! >= tokenThreshold
      if (!isWorthIt || message.content.length === 0) continue
      if (!mayMark()) break
      prompt[at] = markEnd(message)
      marked += 1
    }
  }
  return { ...params, prompt, ...(tools && { tools }) }
}

function estimateContentTokens(content: LanguageModelV4Message['content']): number {
  if (typeof content === 'string') return estimateTokenCount(content)
  return content.reduce((total, part) => total + estimatePart(part), 0)
}

function estimatePart(part: { type: string; text?: string; input?: unknown; output?: unknown }): number {
  if (part.type === 'text') return estimateTokenCount(part.text ?? '')
  const { input, output } = part
  return input === undefined && output === undefined
    ? 0
    : estimateTokenCount(JSON.stringify({ input, output }))
}

/** The same order with every request: providers' own tools, then functions by name. */
const sortToolsForCache = (tools: CallParams['tools']): Tools | undefined =>
  tools?.toSorted(
    (a, b) => Number(a.type === 'function') - Number(b.type === 'function') || compare(a.name, b.name),
  )
const compare = (a: string, b: string) => (a < b ? -1 : Number(a > b))

function estimateToolsPrefix(tools: Tools = []): { tokens: number; lastFunction: number } {
  const functions = tools.filter((tool) => tool.type === 'function')
  return {
    tokens: functions.reduce((total, tool) => total + estimateTokenCount(JSON.stringify(tool)), 0),
    lastFunction: tools.findLastIndex((tool) => tool.type === 'function'),
  }
}

function markEnd(message: LanguageModelV4Message): LanguageModelV4Message {
  if (typeof message.content === 'string') return withCacheProviderOptions(message)
  const content = [...message.content]
  content[content.length - 1] = withCacheProviderOptions(content.at(-1)!)
  return { ...message, content } as LanguageModelV4Message
}

function withCacheProviderOptions<Item extends { providerOptions?: SharedV4ProviderOptions }>(
  item: Item,
): Item {
  const { providerOptions } = item
  const anthropic = { ...providerOptions?.['anthropic'], cacheControl: CACHE_CONTROL }
  return { ...item, providerOptions: { ...providerOptions, anthropic } }
}

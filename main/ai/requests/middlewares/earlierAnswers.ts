import { createHash } from 'node:crypto'

import type {
  LanguageModelV4CallOptions,
  LanguageModelV4Message,
  LanguageModelV4Middleware,
  SharedV4ProviderOptions,
} from '@ai-sdk/provider'
import type { ModelMessage } from 'ai'

import {
  isAnthropicModel,
  isClaude51SeriesModel,
  isFunctionCallingModel,
  isGeminiModel,
  isMistralModel,
  isOpenAIModel,
  isReasoningModel,
  type Model,
} from '@shared/data/model'
import { matchesPreset, type Provider, type SystemProviderId } from '@shared/data/provider'
import { isRecord } from '@shared/utils/isRecord'

import { stringifyToolOutput } from '../messages/history'
import { coalesceConsecutiveSameRole } from '../messages/modelPrompt'
import { isAnthropicItself } from '../providerOptions'

/**
 * Earlier answers, as they go back to a service: many refuse a whole conversation over the thoughts in it, over missing
 * ones, or over the ids that another model has given to its calls.
 */

type Call = LanguageModelV4CallOptions
type Answer = Extract<LanguageModelV4Message, { role: 'assistant' }>
type Part = Answer['content'][number]

interface Target {
  provider: Provider
  model: Model
  /** It is asked over chat completions. */
  isCompatible: boolean
  baseURL?: string
}

/** What goes back to whom; the first row that fits counts, and all others get the thoughts as they were. */
const THOUGHTS: readonly { to(target: Target): boolean; change(call: Call): Call }[] = [
  { to: isService('groq', 'cerebras', 'mistral', 'perplexity'), change: withoutThoughts },
  { to: ({ model }) => isOpenAIModel(model) && !isReasoningModel(model), change: withoutThoughts },
  {
    to: (target) => isService('minimax', 'minimax-global')(target) && isTaggedMinimax(target.model),
    change: withTaggedThoughts,
  },
  { to: isService('moonshot', 'deepseek'), change: withThoughtsAtCalls },
  {
    to: ({ model, baseURL }) => isClaude51SeriesModel(model) && isAnthropicItself(baseURL),
    change: droppingMismatches,
  },
  { to: ({ model }) => isClaude51SeriesModel(model), change: withThoughtsOfThisTurn },
  {
    to: (target) => isService('openrouter')(target) && isGeminiModel(target.model),
    change: withDetailsAtCalls,
  },
  { to: ({ model, isCompatible }) => isCompatible && isGeminiModel(model), change: withoutSignatures },
]

/** The ids that the models of some makers take, whoever passes the call on to them. */
const CALL_IDS: readonly { of(model: Model): boolean; takes: RegExp }[] = [
  { of: isMistralModel, takes: /^[a-zA-Z0-9]{9}$/ },
  { of: isAnthropicModel, takes: /^[a-zA-Z0-9_-]+$/ },
]

export function createHistoryMiddleware(target: Target): LanguageModelV4Middleware {
  const { model } = target
  const ids = CALL_IDS.find(({ of }) => of(model))?.takes
  const changes = [
    ids && ((call: Call) => withFittingIds(call, ids)),
    THOUGHTS.find(({ to }) => to(target))?.change,
    isMistralModel(model) && withAnsweredResults,
    !isFunctionCallingModel(model) && withSpokenResults,
  ].filter((change) => change !== undefined && change !== false)
  return {
    specificationVersion: 'v4',
    transformParams: async ({ params }) => changes.reduce((call, change) => change(call), params),
  }
}

function isService(...presets: SystemProviderId[]) {
  return ({ provider, isCompatible }: Target) =>
    isCompatible && presets.some((preset) => matchesPreset(provider, preset))
}

// ---- thoughts -----------------------------------------------------------------------------------------------------

function mapAnswers(call: Call, change: (content: Part[], index: number) => Part[]): Call {
  const prompt = call.prompt.map((message, index) =>
    message.role === 'assistant' ? { ...message, content: change(message.content, index) } : message,
  )
  return { ...call, prompt }
}

const isTaggedMinimax = ({ apiModelId }: Model) => /minimax-m(?:2|3$)/i.test(apiModelId)

const isThought = ({ type }: Part) => type === 'reasoning'
const isCall = ({ type }: Part) => type === 'tool-call'

function withoutThoughts(call: Call): Call {
  return mapAnswers(call, (content) => content.filter((part) => !isThought(part)))
}

/** These read them where they have written them. */
function withTaggedThoughts(call: Call): Call {
  return mapAnswers(call, (content) =>
    content.map((part) =>
      part.type === 'reasoning' ? { type: 'text', text: `<think>\n${part.text}\n</think>\n\n` } : part,
    ),
  )
}

/** Only the last question and what has happened since. */
function withThoughtsOfThisTurn(call: Call): Call {
  const question = call.prompt.findLastIndex(({ role }) => role === 'user')
  return mapAnswers(call, (content, index) =>
    index > question ? content : content.filter((part) => !isThought(part)).map(withoutDetails),
  )
}

/** Another model may have called a tool without a thought; some services take an empty one for missing. */
function withThoughtsAtCalls(call: Call): Call {
  return mapAnswers(call, (content) =>
    content.some(isCall) && !content.some((part) => part.type === 'reasoning' && part.text)
      ? [{ type: 'reasoning', text: ' ' }, ...content]
      : content,
  )
}

/** Claude forgets by itself what was thought on other words. */
function droppingMismatches(call: Call): Call {
  const { anthropic = {} } = call.providerOptions ?? {}
  const thinking = {
    ...(isRecord(anthropic['thinking']) && anthropic['thinking']),
    blockBinding: { prefixMismatchBehavior: 'drop_block' },
  }
  return { ...call, providerOptions: { ...call.providerOptions, anthropic: { ...anthropic, thinking } } }
}

// ---- Gemini, whose calls are signed -------------------------------------------------------------------------------

const NO_SIGNATURE = 'skip_thought_signature_validator'

const withOptions = <Some extends Part>(part: Some, namespace: string, options: object): Some => {
  const { providerOptions } = part as { providerOptions?: SharedV4ProviderOptions }
  return {
    ...part,
    providerOptions: { ...providerOptions, [namespace]: { ...providerOptions?.[namespace], ...options } },
  }
}

/** Over OpenAI's API the signature gets lost, so the calls say that there is none to check. */
function withoutSignatures(call: Call): Call {
  const signature = { extra_content: { google: { thought_signature: NO_SIGNATURE } } }
  return mapAnswers(call, (content) =>
    content.map((part) => (isCall(part) ? withOptions(part, 'openaiCompatible', signature) : part)),
  )
}

const detailsOf = (part: Part): unknown[] => {
  const details = 'providerOptions' in part && part.providerOptions?.['openrouter']?.['reasoning_details']
  return Array.isArray(details) ? details : []
}

const withoutDetails = (part: Part): Part =>
  detailsOf(part).length > 0 ? withOptions(part, 'openrouter', { reasoning_details: undefined }) : part

/** OpenRouter has its own place for signatures. The calls of other models have none. */
function withDetailsAtCalls(call: Call): Call {
  const isSigned = (detail: unknown) => isRecord(detail) && String(detail['format']).startsWith('google-')
  return mapAnswers(call, (content) => {
    const first = content.find((part) => part.type === 'tool-call')
    if (!first || content.some((part) => detailsOf(part).some(isSigned))) return content
    const detail = {
      type: 'reasoning.encrypted',
      id: first.toolCallId,
      format: 'google-gemini-v1',
      data: NO_SIGNATURE,
    }
    return content.map((part) =>
      part === first ? withOptions(part, 'openrouter', { reasoning_details: [detail] }) : part,
    )
  })
}

// ---- ids ----------------------------------------------------------------------------------------------------------

/** Call and result get the same new id. One that fits stays: its own model may need it. */
function withFittingIds(call: Call, takes: RegExp): Call {
  const fit = <Some extends { type: string }>(part: Some): Some => {
    const { toolCallId: id } = part as { toolCallId?: string }
    return id === undefined || takes.test(id) ? part : { ...part, toolCallId: shortIdOf(id) }
  }
  const prompt = call.prompt.map((message) =>
    message.role === 'assistant' || message.role === 'tool'
      ? ({ ...message, content: (message.content as Part[]).map(fit) } as LanguageModelV4Message)
      : message,
  )
  return { ...call, prompt }
}

const shortIdOf = (id: string) => createHash('sha256').update(id).digest('hex').slice(0, 9)

// ---- results ------------------------------------------------------------------------------------------------------

/** Mistral's models refuse a question right behind a result: an answer was stopped there, or a program adds a remark. */
function withAnsweredResults(call: Call): Call {
  const text = 'OK.'
  const prompt = call.prompt.flatMap((message, index): LanguageModelV4Message[] =>
    message.role === 'user' && call.prompt[index - 1]?.role === 'tool'
      ? [{ role: 'assistant', content: [{ type: 'text', text }] }, message]
      : [message],
  )
  return { ...call, prompt }
}

/**
 * For models without tools: some services refuse them the calls of others, so the answer itself says what came of those.
 * Programs that bring tools over the gateway may know better.
 */
function withSpokenResults(call: Call): Call {
  if (call.tools?.length || !call.prompt.some(({ role }) => role === 'tool')) return call
  const prompt = call.prompt.map((message): LanguageModelV4Message => {
    if (message.role === 'assistant')
      return {
        ...message,
        content: message.content.filter((part) => part.type !== 'tool-call' || part.providerExecuted),
      }
    if (message.role !== 'tool') return message
    const results = message.content.filter((part) => part.type === 'tool-result')
    const texts = results.map(({ toolName, output }) => `[${toolName}: ${stringifyToolOutput(output)}]`)
    return { role: 'assistant', content: [{ type: 'text', text: texts.join('\n\n') }] }
  })
  return {
    ...call,
    prompt: coalesceConsecutiveSameRole(prompt as ModelMessage[]) as LanguageModelV4Message[],
  }
}

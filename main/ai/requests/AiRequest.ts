import type { LanguageModelV4ToolChoice } from '@ai-sdk/provider'
import type { ModelMessage, ToolSet } from 'ai'

import type { ChatMessage } from '@shared/ai/chat'
import type { DataParts } from '@shared/data/message'
import type { Model, ThinkingOption } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import type { AiUsageSource } from '@shared/data/usage/pricing'

import type { ToolExecutionEnd, ToolExecutionStart } from '../core/hooks'

/** What somebody wants of a model. Of `assistantId` and `uniqueModelId` one is enough; the second wins. */
export interface AiRequest {
  assistantId?: string
  /** "<provider id>::<model id>" */
  uniqueModelId?: string
  /** The model with its provider, where the caller had to read them for this very request. */
  records?: { provider: Provider; model: Model }
  /** The only key to use, for a key that is being tried and not yet stored. */
  apiKey?: string
  reasoningEffort?: ThinkingOption
  fastMode?: boolean
  /** Knowledge bases that the user chose for this turn. */
  knowledgeBaseIds?: readonly string[]
  /** MCP tools to offer, when these are fewer than the assistant's. */
  mcpToolIds?: readonly string[]
  callOverrides?: CallOverrides
  /** "caller": the messages are sent as given, however long they are. */
  contextOwner?: 'caller'
  requestOptions?: {
    signal?: AbortSignal
    /** For streams: milliseconds without a piece after which the reader gives up. */
    timeout?: number
    /** How often a call that has failed is made again; absent: twice, with pauses. */
    maxRetries?: number
  }
}

/** One turn of a conversation. */
export interface ChatRequest extends AiRequest {
  /** A topic's id, the id of a one-time stream, or "agent-session:" and a session's id. */
  chatId?: string
  trigger?: string
  messages?: ChatMessage[]
  retainedContext?: RetainedContext
  /** Nobody could summarise its older messages; within the same turn that isn't tried again. */
  hasFailedSummary?: boolean
  /** The message that the answer fills. */
  messageId?: string
  /** The turn belongs to an agent, whose runtime answers it. */
  runtime?: { kind: 'agent-session'; sessionId: string; turnId: string }
  /** Books the usage to an agent's message. */
  usageContext?: { source: AiUsageSource; assistantMessageId: string }
  runtimeTimingSink?: {
    onToolExecutionStart(event: ToolExecutionStart): void
    onToolExecutionEnd(event: ToolExecutionEnd): void
  }
  compactionSink?: CompactionSink
  /** Hears of the MCP servers whose tools were not ready. */
  missingToolsSink?: (serverName: string) => void
  /** Asked after every step: the turn ends there when the user has said something meanwhile. */
  hasPendingSteer?: () => boolean
}

/** What an answer may still make use of although it does not go along. */
interface RetainedContext {
  /** A summary has taken their place. Tools can go on reading their files. */
  messages: ChatMessage[]
}

export type CompactionSink = (anchorId: string, data: DataParts['compaction-anchor']) => void

/** One answer in one piece. A prompt that isn't empty counts, else the messages. */
export interface TextRequest extends AiRequest {
  prompt?: string
  messages?: ModelMessage[]
  /** Takes the place of the assistant's prompt. */
  system?: string
  /** Who is said to have asked where the costs are counted; absent: the assistant. */
  usageSource?: AiUsageSource
}

export interface EmbeddingRequest extends AiRequest {
  values: string[]
}

export interface RerankRequest extends AiRequest {
  query: string
  documents: string[]
  topN?: number
}

export interface ModelListRequest {
  /** Absent: the provider of the assistant's model. */
  providerId?: string
  assistantId?: string
  /** Otherwise a failure lists no models. */
  throwOnError?: boolean
}

/** What the caller settles itself; it lies over whatever assistant and model would give. */
export interface CallOverrides {
  temperature?: number
  maxOutputTokens?: number
  topP?: number
  topK?: number
  stopSequences?: string[]
  providerOptions?: ProviderOptions
  /** A tool without `execute` ends the run at its call: the caller answers it. */
  tools?: ToolSet
  /** Models that can't be told to call a tool choose themselves. */
  toolChoice?: LanguageModelV4ToolChoice
  /** The answer shall be JSON. */
  jsonAnswer?: JsonAnswer
}

export interface JsonAnswer {
  /** Absent: any JSON will do. */
  schema?: Record<string, unknown>
  name?: string
  description?: string
  /** Services refuse the request when they can't hold the model to every word of the schema. */
  strict?: boolean
}

/** Namespace to options, as the SDK's providers read them. */
export type ProviderOptions = Record<string, Record<string, unknown>>

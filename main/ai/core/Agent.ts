import {
  InvalidResponseDataError,
  type LanguageModelUsage,
  type ModelMessage,
  type PrepareStepFunction,
  type TextStreamPart,
  toUIMessageChunk,
  type ToolLoopAgent,
  type ToolLoopAgentSettings,
  type ToolSet,
} from 'ai'

import type { ChatChunk, ChatMessage } from '@shared/ai/chat'
import { serializeError } from '@shared/ai/serializedError'
import type { EndpointType } from '@shared/data/model'

import { loggerService } from '../../core/logger'
import type { ProviderSettings } from '../providers/providerSettings'
import type { MediaCapabilities } from '../requests/mediaSupport'
import { toModelPrompt } from '../requests/messages/modelPrompt'
import type { RequestContext } from '../tools/requestContext'
import { hideKeys } from './hideKeys'
import { callGuarded, composeHooks, type FinishedStep, type HookSet } from './hooks'
import type { AiPlugin } from './plugins'
import { createAgent } from './RuntimeExecutor'
import { getTrustedLocalToolTerminalFailure, resolveToolLoopTerminalError } from './stopConditions'
import { observeUsage } from './usage'

const logger = loggerService.withContext('Agent')

type SdkSettings = ToolLoopAgentSettings<never, ToolSet>

/** Settings of all calls of a run, in the SDK's own words. */
export type CallOptions = Pick<
  SdkSettings,
  | 'toolChoice'
  | 'activeTools'
  | 'maxOutputTokens'
  | 'temperature'
  | 'topP'
  | 'topK'
  | 'presencePenalty'
  | 'frequencyPenalty'
  | 'stopSequences'
  | 'seed'
  | 'maxRetries'
  | 'timeout'
  | 'headers'
  | 'stopWhen'
  | 'telemetry'
  | 'repairToolCall'
> & {
  providerOptions?: Record<string, Record<string, unknown>>
  /** Every tool gets it with its call. */
  context?: RequestContext
  download?: SdkSettings['experimental_download']
}

interface AgentParams {
  /** An id of the extension registry. */
  providerId: string
  providerSettings?: ProviderSettings
  modelId: string
  /** For streams: the message that the answer fills. */
  messageId?: string
  plugins?: readonly AiPlugin[]
  tools?: ToolSet
  system?: string
  options?: CallOptions
  hookParts?: readonly HookSet[]
  /** For streams: what the model can take in beside text; all of it when absent. */
  mediaCapabilities?: MediaCapabilities
  /** For streams: the user's provider, and the API over which it is asked. */
  serviceId?: string
  endpointType?: EndpointType
}

/**
 * One run of a model: it is called, its tool calls are carried out, their results go back to it, until it has
 * answered or a stop condition holds. Make a new one for every run.
 */
export class Agent {
  private readonly observers: HookSet[] = []
  private currentWriter: ((chunk: ChatChunk) => void) | undefined

  constructor(readonly params: AgentParams) {
    this.observers.push(
      observeUsage((stats) => this.write({ type: 'message-metadata', messageMetadata: { stats } })),
    )
  }

  /** Listens to the run; what it returns ends that. */
  on<Name extends keyof HookSet>(name: Name, hook: NonNullable<HookSet[Name]>): () => void {
    const part = { [name]: hook }
    this.observers.push(part)
    return () => {
      const at = this.observers.indexOf(part)
      if (at >= 0) this.observers.splice(at, 1)
    }
  }

  /** Adds a piece to the running stream; nothing happens when none runs. */
  write(chunk: ChatChunk): void {
    this.currentWriter?.(chunk)
  }

  composedHooks(): HookSet {
    return composeHooks([...this.observers, ...(this.params.hookParts ?? [])])
  }

  /** The answer in one piece. */
  async generate(
    input: { prompt: string } | { messages: ModelMessage[] },
    signal?: AbortSignal,
  ): Promise<{ text: string; usage: LanguageModelUsage }> {
    const hooks = this.composedHooks()
    try {
      await callGuarded(hooks, 'onStart')
      signal?.throwIfAborted()
      const agent = await this.buildAiSdkAgent(hooks)
      const { text, usage, steps } = await endedBy(signal, agent.generate({ ...input, abortSignal: signal }))
      const error = resolveToolLoopTerminalError({ steps, stopWhen: this.params.options?.stopWhen })
      if (error) throw error
      await callGuarded(hooks, 'onFinish')
      return { text, usage }
    } catch (error) {
      hideKeys(error, this.params.providerSettings)
      if (!isAbort(error, signal)) logger.error('agent generate error', serializeError(error))
      await this.endBadly(hooks, error, signal)
      throw error
    }
  }

  /**
   * The answer in pieces. A failure comes as a failed read, after all pieces that there were; an abort ends the
   * stream as if the answer were complete.
   */
  async stream(messages: readonly ChatMessage[], signal: AbortSignal): Promise<ReadableStream<ChatChunk>> {
    const hooks = this.composedHooks()
    const steps: FinishedStep[] = []
    try {
      await callGuarded(hooks, 'onStart')
      signal.throwIfAborted()
      const agent = await this.buildAiSdkAgent(hooks, (step) => steps.push(step))
      const prompt = await toModelPrompt(messages, this.params)
      // The SDK goes on when its reader leaves.
      const leaving = new AbortController()
      const abortSignal = AbortSignal.any([signal, leaving.signal])
      const { stream } = await agent.stream({ messages: prompt, abortSignal })
      return this.readChunks(stream, hooks, signal, steps, leaving)
    } catch (error) {
      hideKeys(error, this.params.providerSettings)
      await this.endBadly(hooks, error, signal)
      throw error
    }
  }

  private readChunks(
    parts: ReadableStream<TextStreamPart<ToolSet>>,
    hooks: HookSet,
    signal: AbortSignal,
    steps: readonly FinishedStep[],
    leaving: AbortController,
  ): ReadableStream<ChatChunk> {
    const { tools, messageId, options } = this.params
    const reader = parts.getReader()
    const invalidCalls = new Set<string>()
    let failure: { error: unknown } | undefined

    const next = async (): Promise<ChatChunk | undefined> => {
      for (;;) {
        const { done, value: part } = await reader.read()
        if (done) return undefined
        if (part.type === 'error') {
          // More may follow, such as the tokens used so far.
          failure ??= { error: part.error }
          continue
        }
        if (part.type === 'abort') continue
        if (part.type === 'finish' && part.finishReason === 'interrupted') failure ??= { error: cutOff() }
        // An invalid call comes twice: as itself and as the error that the model is told.
        if (part.type === 'tool-call' && part.invalid) invalidCalls.add(part.toolCallId)
        else if (part.type === 'tool-error' && invalidCalls.delete(part.toolCallId)) continue
        const chunk = toUIMessageChunk(part, { tools, responseMessageId: messageId, sendSources: true })
        // It repeats to the window what the last piece says better.
        if (chunk?.type === 'custom' && chunk.kind === 'anthropic.message_start') continue
        if (chunk) return chunk as ChatChunk
      }
    }

    return new ReadableStream<ChatChunk>(
      {
        start: (controller) => {
          this.currentWriter = (chunk) => controller.enqueue(chunk)
        },
        pull: async (controller) => {
          try {
            const chunk = await next()
            if (leaving.signal.aborted) return
            if (chunk) return controller.enqueue(chunk)
            this.currentWriter = undefined
            const error =
              failure?.error ?? resolveToolLoopTerminalError({ steps, stopWhen: options?.stopWhen })
            if (error && !signal.aborted) throw error
            await callGuarded(hooks, signal.aborted ? 'onAbort' : 'onFinish')
            controller.close()
          } catch (error) {
            this.currentWriter = undefined
            if (leaving.signal.aborted) return
            if (signal.aborted) {
              // Whatever fails now fails because of it.
              await callGuarded(hooks, 'onAbort')
              return controller.close()
            }
            hideKeys(error, this.params.providerSettings)
            await this.endBadly(hooks, error, signal)
            controller.error(error)
          }
        },
        cancel: async (reason) => {
          this.currentWriter = undefined
          leaving.abort(reason)
          await reader.cancel(reason)
          await callGuarded(hooks, 'onAbort')
        },
      },
      // Pieces that wait here would be lost when a failure follows them.
      { highWaterMark: 0 },
    )
  }

  /** The SDK's tool loop for this run. */
  async buildAiSdkAgent(
    hooks: HookSet,
    onStep?: (step: FinishedStep) => void,
  ): Promise<ToolLoopAgent<never, ToolSet>> {
    const { providerId, providerSettings, modelId, plugins, tools, system, options = {} } = this.params
    const { context, download, providerOptions, stopWhen, ...settings } = options
    const agentSettings: Omit<SdkSettings, 'model'> = {
      ...settings,
      tools,
      instructions: system,
      // Histories may hold system messages; they are the user's own.
      allowSystemInMessages: true,
      stopWhen: [endsTheTurn, ...[stopWhen ?? []].flat()],
      providerOptions: providerOptions as SdkSettings['providerOptions'],
      experimental_download: download,
      prepareStep: hooks.prepareStep as PrepareStepFunction<ToolSet> | undefined,
      onStepEnd: async (step) => {
        onStep?.(step)
        await callGuarded(hooks, 'onStepFinish', step)
      },
      ...(hooks.onToolExecutionStart && {
        onToolExecutionStart: ({ toolCall, messages }) =>
          callGuarded(hooks, 'onToolExecutionStart', { ...describeCall(toolCall), messages }),
      }),
      ...(hooks.onToolExecutionEnd && {
        onToolExecutionEnd: ({ toolCall, messages, toolExecutionMs, toolOutput }) =>
          callGuarded(hooks, 'onToolExecutionEnd', {
            ...describeCall(toolCall),
            messages,
            durationMs: toolExecutionMs,
            toolOutput:
              toolOutput.type === 'tool-error'
                ? { type: 'tool-error', error: toolOutput.error }
                : { type: 'tool-result', output: toolOutput.output },
          }),
      }),
      // The caller gets the error itself; without this the SDK writes it to the console.
      onError: () => undefined,
    }
    if (tools && context) {
      const toolsContext = Object.fromEntries(Object.keys(tools).map((name) => [name, context]))
      Object.assign(agentSettings, { toolsContext })
    }
    return createAgent({ providerId, providerSettings, modelId, plugins, agentSettings })
  }

  private async endBadly(hooks: HookSet, error: unknown, signal?: AbortSignal): Promise<void> {
    if (isAbort(error, signal)) return callGuarded(hooks, 'onAbort')
    try {
      await hooks.onError?.({ error })
    } catch (hookError) {
      logger.warn('hooks.onError threw; rethrowing original', serializeError(hookError))
    }
  }
}

/** Something on the way has ended the answer in order. Over chat completions the SDK itself says so, in these words. */
const cutOff = () =>
  new InvalidResponseDataError({
    data: undefined,
    message: 'Response stream ended without a finish reason.',
  })

const describeCall = (call: { toolCallId: string; toolName: string; input: unknown }) => ({
  callId: call.toolCallId,
  toolName: call.toolName,
  input: call.input,
})

/** How an answer ends that is not whole. A call that was cut off with it would be cut off again. */
const EARLY_ENDS = ['error', 'length', 'content-filter']

function endsTheTurn({ steps }: { steps: readonly FinishedStep[] }): boolean {
  const { finishReason = '', toolResults = [] } = steps.at(-1) ?? {}
  return (
    EARLY_ENDS.includes(finishReason) ||
    toolResults.some(({ output }) => getTrustedLocalToolTerminalFailure(output))
  )
}

const isAbort = (error: unknown, signal: AbortSignal | undefined): boolean =>
  signal?.aborted === true &&
  (error === signal.reason || (error instanceof Error && error.name === 'AbortError'))

/** A tool that ignores the signal must not keep the caller waiting. */
async function endedBy<Value>(signal: AbortSignal | undefined, work: PromiseLike<Value>): Promise<Value> {
  if (!signal) return work
  const { promise, reject } = Promise.withResolvers<never>()
  const end = () => reject(signal.reason)
  signal.addEventListener('abort', end, { once: true })
  try {
    return await Promise.race([work, promise])
  } finally {
    signal.removeEventListener('abort', end)
  }
}

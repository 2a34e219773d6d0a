import type { ChatChunk, ChatMessage } from '@shared/ai/chat'
import { serializeError } from '@shared/ai/serializedError'
import { isToolUIPart } from '@shared/data/message'

import type { FailedResult, StreamListener } from '../ai/stream/StreamListener'
import type { PromptStream } from '../ai/stream/turns/promptTurn'
import { application } from '../core/application'
import { loggerService } from '../core/logger'
import type { AnswerWriter, Dialect } from './dialects/dialect'
import { AnswerError, errorBody, RequestError, streamInterruptedError } from './errors'
import { resolveGatewayModelAddress } from './models'
import { SseListener } from './SseListener'

const logger = loggerService.withContext('ApiGateway')

/** Models may think for minutes without a word. */
const IDLE_TIMEOUT_MS = 10 * 60_000
const CLIENT_GONE = 'gateway client disconnected'

interface GatewayRequest<Body> {
  body: Body
  /** The model as the client names it. */
  modelString: string
  streaming: boolean
  dialect: Dialect<Body>
  /** Fires when the client goes away. */
  signal: AbortSignal
  /** The request is one of an agent of ours. */
  agentTurn?: AgentTurn
}

/** What an agent's session says of the turn that a request belongs to. */
export interface AgentTurn {
  /** The message whose tokens these are. */
  usageContext?: PromptStream['usageContext']
  fastMode?: boolean
}

/** One request of a model in any dialect, and its answer. Failures before the first word are thrown. */
export async function processMessage<Body>(request: GatewayRequest<Body>): Promise<Response> {
  const { dialect, modelString, agentTurn, streaming, signal } = request
  const { provider, model } = resolveGatewayModelAddress(modelString)
  const { messages, tools, toolNames, toolChoice, jsonAnswer, sampling, resolveReasoning } = dialect.read(
    request.body,
  )
  if (messages.every(({ role }) => role === 'system')) {
    throw new RequestError('VALIDATION', 'There is nothing in the request that the model could answer')
  }
  const { reasoningEffort, providerOptions } = resolveReasoning(provider, model)
  const options = { model: modelString, toClientToolName: toolNames.toClientToolName }
  const writer = keepCallsApart(dialect.createWriter(options, request.body), messages)
  const call: Omit<PromptStream, 'listener'> = {
    streamId: crypto.randomUUID(),
    uniqueModelId: model.id,
    records: { provider, model },
    messages: agentTurn ? appendInternalAgentContinuation(messages) : messages,
    callOverrides: {
      ...sampling,
      ...(tools && { tools, toolChoice }),
      jsonAnswer,
      ...(providerOptions && { providerOptions }),
    },
    reasoningEffort,
    // The client decides what of its conversation it sends.
    contextOwner: 'caller',
    idleTimeoutMs: IDLE_TIMEOUT_MS,
    ...agentTurn,
  }
  return streaming ? answerInPieces(call, writer, dialect, signal) : answerWhole(call, writer, signal)
}

/**
 * Some services count the calls of tools anew in each answer. Agents take a second one of the same name for a copy, and
 * forget it with its result.
 */
function keepCallsApart(writer: AnswerWriter, messages: readonly ChatMessage[]): AnswerWriter {
  const calls = messages.flatMap(({ parts }) => parts).filter(isToolUIPart)
  const taken = new Set(calls.map(({ toolCallId }) => toolCallId))
  const ending = `_${crypto.randomUUID().slice(0, 8)}`
  return {
    write: (chunk) =>
      writer.write(
        'toolCallId' in chunk && taken.has(chunk.toolCallId)
          ? { ...chunk, toolCallId: chunk.toolCallId + ending }
          : chunk,
      ),
    finish: () => writer.finish(),
    whole: () => writer.whole(),
  }
}

/** Not every model goes on with what it has begun to say, unless it is asked to. */
function appendInternalAgentContinuation(messages: ChatMessage[]): ChatMessage[] {
  const last = messages.at(-1)
  if (last?.role !== 'assistant' || last.parts.some(({ type }) => type !== 'text')) return messages
  const parts = [{ type: 'text' as const, text: 'Continue.' }]
  return [...messages, { id: 'no-prefill-continuation', role: 'user', parts }]
}

/** Runs a call that ends when its client goes away. */
function run(call: Omit<PromptStream, 'listener'>, listener: StreamListener, signal: AbortSignal): void {
  const streams = application.get('AiStreamManager')
  streams.streamPrompt({ ...call, listener })
  signal.addEventListener('abort', () => streams.abort(call.streamId, CLIENT_GONE), { once: true })
}

// ---- in one piece -------------------------------------------------------------------------------------------

async function answerWhole(
  call: Omit<PromptStream, 'listener'>,
  writer: AnswerWriter,
  signal: AbortSignal,
): Promise<Response> {
  signal.throwIfAborted()
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const listener: StreamListener = {
    id: `gateway:${call.streamId}`,
    onChunk: (chunk) => void writer.write(chunk),
    onDone: () => resolve(),
    onPaused: () => reject(streamInterruptedError()),
    onError: ({ error }) => reject(new AnswerError(error)),
    isAlive: () => true,
  }
  run(call, listener, signal)
  await promise
  logCompletion(call, false)
  return Response.json(writer.whole())
}

const logCompletion = ({ uniqueModelId: modelId }: Omit<PromptStream, 'listener'>, streaming: boolean) =>
  logger.info('Message completed', { modelId, streaming })

// ---- as a stream --------------------------------------------------------------------------------------------

const SSE_HEADERS = { 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-cache' }

/** Pieces after which the answer is under way. What comes before them may still turn out a failure. */
const isStartupCommitChunk = ({ type }: ChatChunk): boolean =>
  /^(?:text|reasoning|tool-input|file)/.test(type)

/**
 * Holds everything back until the model has begun to answer: until then a failure is an ordinary HTTP error with its
 * status, as clients know it from the services themselves.
 */
async function answerInPieces<Body>(
  call: Omit<PromptStream, 'listener'>,
  writer: AnswerWriter,
  dialect: Dialect<Body>,
  signal: AbortSignal,
): Promise<Response> {
  signal.throwIfAborted()
  const body = new HeldStream()
  const formatError = (error: unknown) => dialect.formatError(errorBody(error, dialect.errors))
  const frames = new SseListener(body, {
    id: `gateway:${call.streamId}`,
    formatChunk: (chunk) => {
      if (isStartupCommitChunk(chunk)) body.commit()
      return writer.write(chunk)
    },
    formatDone: () => writer.finish(),
    formatPaused: () => formatError(streamInterruptedError()),
    formatError,
  })
  const listener: StreamListener = {
    id: frames.id,
    isAlive: frames.isAlive,
    onChunk: (chunk) => frames.onChunk(chunk),
    onDone() {
      frames.onDone()
      logCompletion(call, true)
    },
    onPaused() {
      if (body.isPending) return body.fail(streamInterruptedError())
      logger.warn('Gateway stream paused before completion; emitting truncation error frame', {
        streamId: call.streamId,
      })
      frames.onPaused()
    },
    onError(result: FailedResult) {
      if (body.isPending) return body.fail(new AnswerError(result.error))
      logger.error('Gateway stream failed', serializeError(result.error))
      frames.onError(result)
    },
  }
  signal.addEventListener('abort', () => body.end(), { once: true })
  run(call, listener, signal)
  await body.started
  return new Response(body.readable, { headers: SSE_HEADERS })
}

/** A body that shows nothing before it is committed. */
class HeldStream {
  readonly started: Promise<void>
  readonly readable: ReadableStream<Uint8Array>
  private readonly startup = Promise.withResolvers<void>()
  private readonly encoder = new TextEncoder()
  private controller!: ReadableStreamDefaultController<Uint8Array>
  private held = ''
  private state: 'pending' | 'open' | 'closed' = 'pending'

  constructor() {
    this.started = this.startup.promise
    this.readable = new ReadableStream({
      start: (controller) => void (this.controller = controller),
      cancel: () => void (this.state = 'closed'),
    })
  }

  get isPending(): boolean {
    return this.state === 'pending'
  }

  isAlive = (): boolean => this.state !== 'closed'

  write(frame: string): void {
    if (this.isPending) this.held += frame
    else if (this.isAlive()) this.controller.enqueue(this.encoder.encode(frame))
  }

  commit(): void {
    if (!this.isPending) return
    this.state = 'open'
    if (this.held) this.write(this.held)
    this.startup.resolve()
  }

  fail(error: unknown): void {
    this.state = 'closed'
    this.startup.reject(error)
  }

  end(): void {
    if (!this.isAlive()) return
    this.commit()
    this.state = 'closed'
    this.controller.close()
  }
}

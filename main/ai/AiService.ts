import type { ChatChunk } from '@shared/ai/chat'
import { isAgentSessionTopic } from '@shared/data/agent/topicId'
import { LOCAL_EMBEDDING_UNIQUE_MODEL_ID } from '@shared/data/localModel'

import { application } from '../core/application'
import { BaseService, Injectable, Phase, ServicePhase } from '../core/lifecycle'
import { type ApprovalResponse, respondToolApproval, type TopicTurns } from './core/toolApprovals'
import type { ImageRequest, ImageResult } from './images/ImageRequest'
import { LocalEmbedding } from './localEmbedding'
import { installProviderUserAgentInterceptor } from './providers/fetch/customFetch'
import type {
  ChatRequest,
  EmbeddingRequest,
  ModelListRequest,
  RerankRequest,
  TextRequest,
} from './requests/AiRequest'
import type { RequestFeature } from './requests/features'
import { getProviderAndModel } from './requests/records'
import { registerBuiltinTools } from './tools/builtin/registerBuiltinTools'

/**
 * The one door to all models: `application.get('AiService')`.
 *
 * `streamText` answers a turn. It takes the conversation as stored messages, resolves to a stream of UI message
 * pieces (`ChatChunk`, the protocol of the model SDK) and never touches what is stored:
 *
 * - Before the first piece, failures reject the promise: no such model, a key that can't be used.
 * - After it, a failure is a failed read, with the error as it came (HTTP status and all), after every piece that
 *   there was. There are no "error" pieces.
 * - An abort of `requestOptions.signal`, which must be there, closes the stream at once, as its ordinary end does;
 *   whoever aborted knows. Tools hear of it. A reader who cancels the stream ends the run as well.
 * - The first piece is "start" with `messageId`, the last "finish". Each step brings a "message-metadata" piece with
 *   the tokens so far as `stats`.
 * - A call that waits for consent comes as "tool-approval-request", and the stream ends. To go on, ask again with the
 *   same messages, the last of which holds the answered call.
 * - `hasPendingSteer` is asked after each step; the stream then ends in the ordinary way.
 * - It is read at the reader's pace: nobody reading, nothing happens.
 *
 * Errors are to be stored, logged and sent as `serializeError` (shared/ai) gives them: without keys and prompts.
 */
@Injectable('AiService')
@ServicePhase(Phase.WhenReady)
export class AiService extends BaseService {
  private topicTurns: TopicTurns | undefined
  private agentTurns: AgentTurns | undefined
  private readonly localEmbedding = new LocalEmbedding()

  protected override onInit(): void {
    this.registerDisposable(this.localEmbedding.record)
    this.registerDisposable(installProviderUserAgentInterceptor())
    registerBuiltinTools()
  }

  // ---- calls ------------------------------------------------------------------------------------------

  async streamText(
    request: ChatRequest,
    extraFeatures?: readonly RequestFeature[],
  ): Promise<ReadableStream<ChatChunk>> {
    const { chatId, runtime, requestOptions } = request
    if (runtime?.kind === 'agent-session') {
      if (!this.agentTurns) throw new Error('Nobody runs the turns of agents')
      const { sessionId, turnId } = runtime
      return this.agentTurns.openTurnStream({ sessionId, turnId, signal: requestOptions?.signal })
    }
    if (chatId && isAgentSessionTopic(chatId)) {
      throw new Error(`Agent session stream ${chatId} requires an agent-session runtime request`)
    }
    return (await loadCalls()).streamText(request, extraFeatures)
  }

  /** One answer in one piece, with tools when the assistant has some. */
  async generateText(request: TextRequest, extraFeatures?: readonly RequestFeature[]) {
    return (await loadCalls()).generateText(request, extraFeatures)
  }

  async embedMany(request: EmbeddingRequest) {
    if (request.uniqueModelId === LOCAL_EMBEDDING_UNIQUE_MODEL_ID)
      return this.localEmbedding.embedMany(request)
    return (await loadCalls()).embedMany(request)
  }

  /** The documents by their places in the request, the best first. */
  async rerank(request: RerankRequest) {
    return (await loadCalls()).rerank(request)
  }

  /** Pictures, kept as files. */
  async generateImage(request: ImageRequest): Promise<ImageResult> {
    await loadCalls()
    return (await import('./images/generateImage')).generateImage(request)
  }

  /** What a provider offers, asked anew. */
  async listModels(request: ModelListRequest) {
    return (await loadCalls()).listModels(request)
  }

  /** Whether a model answers, and after how many milliseconds; with `apiKey` it is that key which is tried. */
  async checkModel(request: Parameters<Calls['checkModel']>[0]) {
    return (await loadCalls()).checkModel(request)
  }

  getProviderAndModel = getProviderAndModel

  // ---- turns ------------------------------------------------------------------------------------------

  /** The owner of the topics' streams says so once; what it gets back takes that back. */
  registerTopicTurns(turns: TopicTurns): () => void {
    this.topicTurns = turns
    return () => (this.topicTurns = undefined)
  }

  registerAgentTurns(turns: AgentTurns): () => void {
    this.agentTurns = turns
    return () => (this.agentTurns = undefined)
  }

  /** An answer given twice is harmless; `ok` false means that it may be given again. */
  async respondToolApproval(response: ApprovalResponse, windowId: string | null): Promise<{ ok: boolean }> {
    if (await this.agentTurns?.respondToolApproval(response)) return { ok: true }
    return { ok: await respondToolApproval(response, this.topicTurns, windowId) }
  }
}

/** Whoever runs the turns of agents. */
interface AgentTurns {
  openTurnStream(turn: {
    sessionId: string
    turnId: string
    signal?: AbortSignal
  }): ReadableStream<ChatChunk> | Promise<ReadableStream<ChatChunk>>
  /** True when one of its sessions was waiting for this answer. */
  respondToolApproval(response: ApprovalResponse): boolean | Promise<boolean>
}

type Calls = typeof import('./core/calls')

let calls: Promise<Calls> | undefined

/** The model SDK is large; the start of the application doesn't wait for it. */
async function loadCalls(): Promise<Calls> {
  const proxy = application.getReady('ProxyService')
  // Before it is settled how requests leave, none may take longer than five minutes, and a model may think for longer.
  if (proxy?.appliedProxyKey === null) await proxy.getRoutingSnapshot()
  return (calls ??= import('./core/calls'))
}

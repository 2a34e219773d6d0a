import type { ChatChunk } from '@shared/ai/chat'
import { type SerializedError, serializeError } from '@shared/ai/serializedError'
import { type FailureKind, KnownError } from '@shared/errors/failureKinds'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { IdleTimeoutController } from './IdleTimeoutController'
import { createReasoningTimer } from './reasoningTiming'
import type { ExecutionOutcome } from './StreamExecution'

const logger = loggerService.withContext('AiStreamManager')

/** A source that hears of an abort ends by itself; after so many milliseconds nobody waits for it any more. */
const LEAVE_AFTER_MS = 50
/** A connection that was lost in the computer's sleep says nothing of it, and nothing any more. */
const PATIENCE_AFTER_SLEEP_MS = 30_000

interface RunOptions {
  topicId: string
  modelId: string
  abortController: AbortController
  /** Asked after each piece: how many milliseconds the next one may take. */
  patience(): number
  /** The pieces come over the network, and not from a program of this computer. */
  isRemote: boolean
  onChunk(chunk: ChatChunk): void
}

class LostInSleepError extends KnownError {
  override name = 'LostInSleepError'

  constructor() {
    super('interrupted', 'The connection was terminated while the computer slept')
  }
}

/** Reads an answer to its end, however it ends. */
export async function runExecution(
  open: () => Promise<ReadableStream<ChatChunk>>,
  { topicId, modelId, abortController, patience, isRemote, onChunk }: RunOptions,
): Promise<ExecutionOutcome> {
  const { signal } = abortController
  const idle = new IdleTimeoutController(patience())
  let hasSlept = false
  const runningTools = new Set<string>()
  const waking = application.getReady('PowerService')?.onDidResume(() => {
    if (!isRemote || runningTools.size > 0) return
    hasSlept = true
    idle.reset(Math.min(PATIENCE_AFTER_SLEEP_MS, patience()))
  })
  idle.signal.addEventListener('abort', () => {
    const silence = new DOMException('Stream idle timeout exceeded', 'TimeoutError')
    const kind: FailureKind = 'network'
    abortController.abort(hasSlept ? new LostInSleepError() : Object.assign(silence, { kind }))
  })
  const withTiming = createReasoningTimer()
  let hasBegun = false
  let isCutTold = false
  let failure: { error: SerializedError } | undefined
  try {
    const stream = await openUnlessAborted(open, signal)
    hasBegun = true
    if (stream) {
      await read(stream, signal, (chunk) => {
        if (chunk.type === 'error') failure ??= { error: serializeError(chunk.errorText) }
        const cut = findCut(chunk)
        if (cut && !isCutTold) onChunk(cut)
        isCutTold ||= chunk.type === 'data-cut'
        onChunk(withTiming(chunk))
        if (chunk.type === 'tool-input-available') runningTools.add(chunk.toolCallId)
        else if ('toolCallId' in chunk && chunk.type.startsWith('tool-output'))
          runningTools.delete(chunk.toolCallId)
        hasSlept = false
        idle.reset(patience())
      })
    }
  } catch (error) {
    failure ??= { error: serializeError(error) }
  } finally {
    idle.cleanup()
    waking?.dispose()
  }

  if (signal.aborted) {
    const reason: unknown = signal.reason
    logger.debug('Execution aborted', { topicId, modelId, reason: String(reason) })
    if (reason instanceof LostInSleepError) return { status: 'error', error: serializeError(reason) }
    const isSilence = reason instanceof DOMException && reason.name === 'TimeoutError'
    return isSilence ? { status: 'paused', error: serializeError(reason) } : { status: 'paused' }
  }
  if (!failure) return { status: 'success' }
  const what = hasBegun ? 'Execution loop error' : 'streamText failed before stream start'
  logger.error(what, { topicId, modelId, err: failure.error })
  return { status: 'error', ...failure }
}

/** For services an answer that they have cut off is as complete as any other. */
function findCut(chunk: ChatChunk): ChatChunk | undefined {
  const reason = chunk.type === 'finish' ? chunk.finishReason : undefined
  const isCut = reason === 'length' || reason === 'content-filter'
  return isCut ? { type: 'data-cut', data: { reason } } : undefined
}

/** Nothing when the abort comes first; a stream that opens all the same is closed again. */
async function openUnlessAborted(
  open: () => Promise<ReadableStream<ChatChunk>>,
  signal: AbortSignal,
): Promise<ReadableStream<ChatChunk> | undefined> {
  if (signal.aborted) return undefined
  const { promise: aborted, resolve } = Promise.withResolvers<void>()
  const leave = () => resolve()
  signal.addEventListener('abort', leave, { once: true })
  const opening = open()
  try {
    const stream = await Promise.race([opening, aborted])
    if (stream) return stream
    opening.then((late) => late.cancel(signal.reason)).catch(() => {}) // Nobody is interested any more.
    return undefined
  } finally {
    signal.removeEventListener('abort', leave)
  }
}

async function read(
  stream: ReadableStream<ChatChunk>,
  signal: AbortSignal,
  onChunk: (chunk: ChatChunk) => void,
): Promise<void> {
  const reader = stream.getReader()
  const leave = () => setTimeout(() => reader.cancel(signal.reason).catch(() => {}), LEAVE_AFTER_MS)
  signal.addEventListener('abort', leave, { once: true })
  if (signal.aborted) leave()
  try {
    for (;;) {
      const { done, value } = await reader.read()
      if (done) return
      onChunk(value)
    }
  } finally {
    signal.removeEventListener('abort', leave)
  }
}

import { type AgentSession, buildAgentSessionTopicId } from '@shared/data/agent'

import { type FailedResult, nullStreamListener, type StreamListener } from '../../ai/stream/StreamListener'
import { application } from '../../core/application'

/** Answers what the agent said in the end; a session that is at work already is left alone. */
export async function runInSession(
  { id: sessionId, agentId }: AgentSession,
  prompt: string,
  signal: AbortSignal,
  runId: string,
  /** Others who hear what is said, and its end. */
  followers: readonly StreamListener[] = [],
): Promise<string> {
  signal.throwIfAborted()
  const topicId = buildAgentSessionTopicId(sessionId)
  const streams = application.get('AiStreamManager')
  const run = Promise.withResolvers<string>()
  run.promise.catch(() => {}) // It may fail before anybody waits for it.
  let text = ''
  const succeed = () => run.resolve(text.trim())
  const fail = ({ error }: Pick<FailedResult, 'error'>) =>
    run.reject(new Error(error.message ?? 'The agent could not answer'))
  const listener: StreamListener = {
    ...nullStreamListener,
    id: `agent-task:${runId}`,
    onChunk: (chunk) => {
      // What is said after a tool has run is a paragraph of its own.
      if (chunk.type === 'text-start' && text.trim()) text += '\n\n'
      if (chunk.type === 'text-delta') text += chunk.delta
    },
    onDone: succeed,
    onPaused: ({ error }) => {
      if (signal.aborted) run.reject(reasonOf(signal))
      else if (error) fail({ error })
      else succeed()
    },
    onError: fail,
  }
  const end = () => {
    run.reject(reasonOf(signal))
    for (const { id } of [listener, ...followers]) streams.removeListener(topicId, id)
    streams.abort(topicId, reasonOf(signal).message)
  }
  try {
    const result = await application.get('AgentSessionRuntimeService').startAgentSessionRun({
      sessionId,
      userParts: [{ type: 'text', text: prompt }],
      listeners: [listener, ...followers],
      headless: true,
      requireIdle: { expectedAgentId: agentId! },
    })
    if (result.mode === 'not-started') {
      if (result.reason === 'busy') return 'Skipped: the session was at work.'
      throw new Error('The session of the task does not exist any more')
    }
    // Not before: until now the session may have been answering somebody else.
    signal.addEventListener('abort', end, { once: true })
    if (signal.aborted) end()
    return await run.promise
  } finally {
    signal.removeEventListener('abort', end)
    streams.removeListener(topicId, listener.id)
  }
}

const reasonOf = ({ reason }: AbortSignal): Error =>
  reason instanceof Error ? reason : new Error(reason === undefined ? 'Task aborted' : String(reason))

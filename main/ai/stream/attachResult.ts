import {
  projectMessagePartsForRenderer,
  projectStreamChunkForRenderer,
  projectStreamMessageForRenderer,
} from '@shared/data/message'
import type { AttachedExecution, AttachResult, StreamChunkPayload } from '@shared/ipc/aiStream'

import type { StreamExecution } from './StreamExecution'
import type { TopicStream } from './TopicStream'

/** What a window gets that comes in the middle of a turn, or a little after its end. */
export function describeForLateWindow(stream: TopicStream): AttachResult {
  const { topicId, turnId, status } = stream
  const executions = stream.getExecutions()
  if (stream.isOver && status === 'error') {
    const error = executions.find((execution) => execution.result?.error)?.result?.error
    return { status, turnId, ...(error && { error }) }
  }
  if (stream.isOver && status !== 'awaiting-approval') {
    const finalMessages = Object.fromEntries(
      executions.flatMap(({ modelId, finalMessage }) =>
        finalMessage ? [[modelId, projectStreamMessageForRenderer(topicId, finalMessage)]] : [],
      ),
    )
    const [finalMessage] = Object.values(finalMessages)
    return {
      status: status === 'aborted' ? 'paused' : 'done',
      turnId,
      ...(finalMessage && { finalMessage }),
      finalMessages,
    }
  }
  return {
    status: 'attached',
    turnId,
    executions: executions.map((execution) => describeExecution(topicId, execution)),
    bufferedChunks: executions.flatMap((execution) => replay(stream, execution)),
  }
}

function describeExecution(topicId: string, execution: StreamExecution): AttachedExecution {
  const { modelId: executionId, anchorMessageId, begun, log, result } = execution
  return {
    executionId,
    ...(anchorMessageId && { anchorMessageId }),
    parts: begun ? projectMessagePartsForRenderer(begun.parts, topicId, begun.id) : [],
    seq: log.seq,
    ...(result && { end: result.status }),
    ...(result?.error && { error: result.error }),
  }
}

function replay({ topicId, turnId }: TopicStream, execution: StreamExecution): StreamChunkPayload[] {
  const { modelId: executionId, anchorMessageId, log } = execution
  return log.read().map(({ chunk, seq }) => ({
    topicId,
    turnId,
    executionId,
    ...(anchorMessageId && { anchorMessageId }),
    seq,
    chunk: projectStreamChunkForRenderer(chunk, topicId, anchorMessageId),
  }))
}

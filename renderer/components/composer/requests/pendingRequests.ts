import { getToolNameFromPart, isToolUIPart, type MessagePart } from '@shared/data/message'

import type { PartsByMessageId, StreamingLayers } from '@renderer/components/message-list'
import {
  type AskUserQuestionToolInput,
  parseAskUserQuestionToolInput,
} from '@renderer/components/message/tools/askUserQuestion'
import { isAskUserQuestionToolName } from '@renderer/components/message/tools/toolNames'
import { buildToolResponseFromPart, type ToolResponse } from '@renderer/components/message/tools/toolResponse'

interface PendingRequest {
  messageId: string
  approvalId: string
}
export interface PendingQuestionRequest extends PendingRequest {
  input: AskUserQuestionToolInput
}
export interface PendingPermissionRequest extends PendingRequest {
  toolResponse: ToolResponse
  /** What there is to consider beyond the call itself. */
  explanation?: string
}

interface PendingRequests {
  question?: PendingQuestionRequest
  permission?: PendingPermissionRequest
}

/** Parts that wait keep their request, so that nothing is drawn again while other parts change. */
const requests = new WeakMap<MessagePart, PendingRequests>()

/** What the parts of some messages ask of the user: the newest question, and the newest call that may not run yet. */
function findPendingRequests(messages: Iterable<readonly [string, readonly MessagePart[]]>): PendingRequests {
  const found: PendingRequests = {}
  for (const [messageId, parts] of messages) {
    for (const part of parts) {
      if (!isToolUIPart(part) || part.state !== 'approval-requested') continue
      let request = requests.get(part)
      if (!request) requests.set(part, (request = readRequest(part, messageId)))
      Object.assign(found, request)
    }
  }
  return found
}

function readRequest(part: MessagePart, messageId: string): PendingRequests {
  if (!isToolUIPart(part) || !part.approval) return {}
  const approvalId = part.approval.id
  if (isAskUserQuestionToolName(getToolNameFromPart(part))) {
    const input = parseAskUserQuestionToolInput(part.input)
    return input ? { question: { messageId, approvalId, input } } : {}
  }
  const toolResponse = buildToolResponseFromPart(part)
  const explanation = 'requestReason' in part.approval ? part.approval.requestReason : undefined
  return toolResponse ? { permission: { messageId, approvalId, toolResponse, explanation } } : {}
}

/** Long conversations are looked through once, not with every word of an answer. */
const settled = new WeakMap<PartsByMessageId, PendingRequests>()

function findSettledRequests(history: PartsByMessageId): PendingRequests {
  let found = settled.get(history)
  if (!found) settled.set(history, (found = findPendingRequests(Object.entries(history))))
  return found
}

/** What is being answered now comes first. */
export function findConversationRequests(
  parts: PartsByMessageId,
  layers: StreamingLayers | undefined,
): PendingRequests {
  if (!layers) return findSettledRequests(parts)
  const live = layers.liveMessageIds.map((id) => [id, parts[id] ?? []] as const)
  return { ...findSettledRequests(layers.historyPartsByMessageId), ...findPendingRequests(live) }
}

import type { TurnOptions } from '@shared/data/message'

import { resolveUniqueModelId, type UiMessage } from '@renderer/services/messages/messageListItem'

import type { StreamRequest } from '../stream/StreamDispatchService'

const isAnswerTo = (userMessageId: string) => (message: UiMessage) =>
  message.role === 'assistant' && message.metadata?.parentId === userMessageId

/** The models that answered a question, each once. */
export function getDirectAssistantModelIds(messages: readonly UiMessage[], userMessageId: string) {
  const ids = messages
    .filter(isAnswerTo(userMessageId))
    .map(({ metadata }) => resolveUniqueModelId(metadata?.modelId, metadata?.messageSnapshot?.model))
  return [...new Set(ids.filter((id) => id !== undefined))]
}

/** How the turn of a message was asked for, so that asking again asks the same way. */
export function getInheritedTurnOptions(
  messages: readonly UiMessage[],
  target: UiMessage | undefined,
): TurnOptions | undefined {
  if (target?.role !== 'user') return target?.metadata?.turnOptions
  const answers = messages.filter(isAnswerTo(target.id))
  const answer = answers.find(({ metadata }) => metadata?.isActiveBranch) ?? answers.at(-1)
  return answer?.metadata?.turnOptions
}

/** Stored options may be older than today's names; the main process refuses what it doesn't know. */
export const toRequestOptions = ({ reasoningEffort, fastMode }: TurnOptions = {}) =>
  ({
    ...(reasoningEffort && { reasoningEffort }),
    ...(fastMode && { fastMode }),
  }) as Pick<StreamRequest, 'reasoningEffort' | 'fastMode'>

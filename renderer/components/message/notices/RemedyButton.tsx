import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import {
  type MessageListActions,
  useIsAnswerable,
  useMessageListState,
  useMessageParts,
  useOptionalMessageListActions,
} from '@renderer/components/message-list'
import { useTopicStreamSlice } from '@renderer/hooks/topics'
import { classifyTurn } from '@renderer/services/turnState'

import type { ShownMessage } from '../parts/types'
import { useRunAction } from '../parts/useRunAction'

export type Remedy = 'continue' | 'retry' | 'another-model' | 'settings'

interface RemedyButtonProps {
  remedy: Remedy
  message: ShownMessage
  settingsRoute?: string
}

/** What helps with an answer that is none, or not all of it. Left out where the page can't do it. */
export function RemedyButton({ remedy, message, settingsRoute = '' }: RemedyButtonProps): ReactNode {
  const { t } = useTranslation()
  const messageParts = useMessageParts(message.id)
  const actions = useOptionalMessageListActions()
  const run = useRunAction()
  const isAnswerable = useIsAnswerable(message)
  const { continueAnswer, regenerateMessage, renderRegenerateModelPicker, navigateErrorTarget } =
    actions ?? {}
  switch (remedy) {
    case 'continue':
      return (
        continueAnswer && (
          <ContinueButton message={message} onPress={continueAnswer}>
            {t('message.chat.completion.continue')}
          </ContinueButton>
        )
      )
    case 'retry':
      if (!isAnswerable) return null
      if (regenerateMessage) {
        return (
          <Button size="xs" variant="outline" onClick={() => run(() => regenerateMessage(message.id))}>
            {t('common.retry')}
          </Button>
        )
      }
      // An agent has done things already, and goes on from there.
      return (
        continueAnswer && (
          <ContinueButton message={message} onPress={continueAnswer}>
            {t('common.retry')}
          </ContinueButton>
        )
      )
    case 'another-model':
      return (
        isAnswerable &&
        renderRegenerateModelPicker?.({
          message,
          messageParts,
          trigger: (
            <Button size="xs" variant="outline">
              {t('chat.message.actions.regenerate_with_model')}
            </Button>
          ),
        })
      )
    case 'settings':
      return (
        navigateErrorTarget && (
          <Button size="xs" variant="outline" onClick={() => navigateErrorTarget(settingsRoute)}>
            {t('common.go_to_settings')}
          </Button>
        )
      )
  }
}

interface ContinueButtonProps {
  message: ShownMessage
  onPress: NonNullable<MessageListActions['continueAnswer']>
  children: ReactNode
}

/** Only while nobody has asked anything since, and nobody is answering. */
function ContinueButton({ message, onPress, children }: ContinueButtonProps) {
  const { id, topicId } = message
  const run = useRunAction()
  const isLast = useMessageListState(
    ({ messages }) =>
      messages.findLastIndex(({ role }) => role === 'user') < messages.findIndex((other) => other.id === id),
  )
  const isTurnActive = useTopicStreamSlice(topicId, (turn) => classifyTurn(turn?.status).isTurnActive)
  if (!isLast || isTurnActive) return null
  return (
    <Button size="xs" variant="outline" onClick={() => run(() => onPress(message))}>
      {children}
    </Button>
  )
}

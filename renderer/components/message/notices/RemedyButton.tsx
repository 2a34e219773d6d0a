import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import {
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
  const isLast = useIsLast(message)
  const { continueAnswer, regenerateMessage, renderRegenerateModelPicker, navigateErrorTarget } =
    actions ?? {}
  switch (remedy) {
    case 'continue':
      return (
        continueAnswer &&
        isLast && (
          <Button size="xs" variant="outline" onClick={() => run(() => continueAnswer(message))}>
            {t('message.chat.completion.continue')}
          </Button>
        )
      )
    case 'retry': {
      // An agent has done things already, and goes on from there.
      const again = isLast ? continueAnswer : undefined
      const retry = regenerateMessage ? () => regenerateMessage(message.id) : again && (() => again(message))
      return (
        retry && (
          <Button size="xs" variant="outline" onClick={() => run(retry)}>
            {t('common.retry')}
          </Button>
        )
      )
    }
    case 'another-model':
      return renderRegenerateModelPicker?.({
        message,
        messageParts,
        trigger: (
          <Button size="xs" variant="outline">
            {t('chat.message.actions.regenerate_with_model')}
          </Button>
        ),
      })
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

/** Nobody has asked anything since, and nobody is answering. */
function useIsLast({ id, topicId }: ShownMessage): boolean {
  const isLast = useMessageListState(
    ({ messages }) =>
      messages.findLastIndex(({ role }) => role === 'user') < messages.findIndex((other) => other.id === id),
  )
  const isTurnActive = useTopicStreamSlice(topicId, (turn) => classifyTurn(turn?.status).isTurnActive)
  return isLast === true && !isTurnActive
}

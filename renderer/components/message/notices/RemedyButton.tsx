import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { useMessageParts, useOptionalMessageListActions } from '@renderer/components/message-list'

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
  const { continueAnswer, regenerateMessage, renderRegenerateModelPicker, navigateErrorTarget } =
    actions ?? {}
  switch (remedy) {
    case 'continue':
      return (
        continueAnswer && (
          <Button size="xs" variant="outline" onClick={() => run(() => continueAnswer(message))}>
            {t('message.chat.completion.continue')}
          </Button>
        )
      )
    case 'retry':
      return (
        regenerateMessage && (
          <Button size="xs" variant="outline" onClick={() => run(() => regenerateMessage(message.id))}>
            {t('common.retry')}
          </Button>
        )
      )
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

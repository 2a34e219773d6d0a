import { hasClearContextPart } from '@shared/data/message'
import { ScissorsLineDashedIcon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import type { ComposerTool } from '@renderer/components/composer/panel/items'
import { isRenderableConversationMessage } from '@renderer/conversation/tree/messageTree'
import type { TopicMessages } from '@renderer/conversation/tree/useTopicMessages'
import { telling } from '@renderer/services/tellFailure'

interface NewContextOptions {
  history: Pick<TopicMessages, 'uiMessages'>
  isTurnActive: boolean
  /** Does it, or takes it back. */
  onToggle: () => Promise<void>
}

/** The model forgets what was said so far; the reader keeps it. */
export function useNewContextTool({ history, isTurnActive, onToggle }: NewContextOptions): ComposerTool {
  const { t } = useTranslation()
  const last = history.uiMessages.at(-1)
  const isActive = last !== undefined && hasClearContextPart(last.parts)
  const isDisabled = isTurnActive || last === undefined || !isRenderableConversationMessage(last)
  return useMemo(
    () => ({
      id: 'new-context',
      label: t('chat.input.new_context'),
      description: t('chat.message.context_boundary'),
      searchAliases: ['new context', 'clear context'],
      icon: <ScissorsLineDashedIcon aria-hidden />,
      isActive,
      isDisabled,
      run: telling(onToggle),
    }),
    [isActive, isDisabled, onToggle, t],
  )
}

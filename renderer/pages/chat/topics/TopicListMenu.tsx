import type { ComponentProps } from 'react'
import { useTranslation } from 'react-i18next'

import { usePreference } from '@renderer/hooks/usePreference'
import { ConversationListMenu } from '@renderer/shell/conversation-shell'

/** How the chats are listed, and the way to all of them. */
export function TopicListMenu(
  ways: Pick<ComponentProps<typeof ConversationListMenu>, 'onOpenHistory' | 'resourceMenuItems'>,
) {
  const { t } = useTranslation()
  const [mode, setMode] = usePreference('ui.topic_list.display_mode')
  const [position, setPosition] = usePreference('ui.topic_list.position')
  return (
    <ConversationListMenu
      modes={{ assistant: t('chat.topics.by_assistant'), time: t('chat.topics.by_time') }}
      mode={mode}
      onModeChange={setMode}
      position={position}
      onPositionChange={setPosition}
      {...ways}
    />
  )
}

import { PlusIcon } from 'lucide-react'
import type { ComponentProps } from 'react'
import { useTranslation } from 'react-i18next'

import { DropdownMenuItem } from '@renderer/components/kit'
import { usePreference } from '@renderer/hooks/usePreference'
import { ConversationListMenu } from '@renderer/shell/conversation-shell'

interface SessionListMenuProps extends Pick<
  ComponentProps<typeof ConversationListMenu>,
  'onOpenHistory' | 'resourceMenuItems'
> {
  onCreateAgent: () => void
}

/** How the sessions are listed, the way to all of them, and more agents. */
export function SessionListMenu({ onCreateAgent, ...ways }: SessionListMenuProps) {
  const { t } = useTranslation()
  const [mode, setMode] = usePreference('ui.session_list.display_mode')
  const [position, setPosition] = usePreference('ui.session_list.position')
  return (
    <ConversationListMenu
      modes={{
        workdir: t('agent.session.group_by.workdir'),
        agent: t('agent.session.group_by.agent'),
        time: t('agent.session.group_by.time'),
      }}
      mode={mode}
      onModeChange={setMode}
      position={position}
      onPositionChange={setPosition}
      {...ways}
    >
      <DropdownMenuItem onSelect={onCreateAgent}>
        <PlusIcon aria-hidden />
        {t('library.type.agent')}
      </DropdownMenuItem>
    </ConversationListMenu>
  )
}

import { HistoryIcon, ListFilterIcon, PlusIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  toast,
} from '@renderer/components/kit'
import { ResourceList } from '@renderer/components/resource-list'
import { usePreference } from '@renderer/hooks/usePreference'
import { formatErrorMessage } from '@renderer/services/errors'

const MODES = ['workdir', 'agent', 'time'] as const

interface SessionListMenuProps {
  onCreateAgent: () => void
  onOpenHistory: () => void
}

/** How the sessions are listed, and more agents. Shows itself with the pointer or the keyboard. */
export function SessionListMenu({ onCreateAgent, onOpenHistory }: SessionListMenuProps) {
  const { t } = useTranslation()
  const [mode, setMode] = usePreference('ui.session_list.display_mode')
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <ResourceList.HeaderActionButton
          aria-label={t('chat.topics.view')}
          className="opacity-0 group-hover/list:opacity-100 focus-visible:opacity-100 data-[state=open]:opacity-100"
        >
          <ListFilterIcon aria-hidden />
        </ResourceList.HeaderActionButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuRadioGroup
          value={mode}
          onValueChange={(next) =>
            void setMode(next as typeof mode).catch((error: unknown) =>
              toast.error(formatErrorMessage(error)),
            )
          }
        >
          {MODES.map((each) => (
            <DropdownMenuRadioItem key={each} value={each}>
              {t(`agent.session.group_by.${each}`)}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={onCreateAgent}>
          <PlusIcon aria-hidden />
          {t('library.create_menu.create', { type: t('library.type.agent') })}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={onOpenHistory}>
          <HistoryIcon aria-hidden />
          {t('history.records.shortTitle')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

import { ArrowLeftRightIcon, HistoryIcon, ListFilterIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { ResourceList } from '@renderer/components/conversation-list'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '@renderer/components/kit'
import { tellFailure } from '@renderer/services/tellFailure'

type Position = 'left' | 'right'

interface ConversationListMenuProps<Mode extends string> {
  /** By what conversations can be grouped, with their names. */
  modes: Record<Mode, string>
  mode: Mode
  onModeChange: (mode: Mode) => Promise<unknown>
  position: Position
  onPositionChange: (position: Position) => Promise<unknown>
  onOpenHistory: () => void
  /** What else can take the place of the conversation. */
  resourceMenuItems?: readonly { id: string; icon: ReactNode; label: string; onSelect: () => void }[]
  /** More entries. */
  children?: ReactNode
}

/** How conversations are listed, and the way to all of them. Shows itself with the pointer or the keyboard. */
export function ConversationListMenu<Mode extends string>({
  modes,
  mode,
  onModeChange,
  position,
  onPositionChange,
  onOpenHistory,
  resourceMenuItems = [],
  children,
}: ConversationListMenuProps<Mode>) {
  const { t } = useTranslation()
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
        {position === 'left' && (
          <>
            <DropdownMenuRadioGroup
              value={mode}
              onValueChange={(next) => void onModeChange(next as Mode).catch(tellFailure)}
            >
              {Object.entries<string>(modes).map(([value, label]) => (
                <DropdownMenuRadioItem key={value} value={value}>
                  {label}
                </DropdownMenuRadioItem>
              ))}
            </DropdownMenuRadioGroup>
            <DropdownMenuSeparator />
          </>
        )}
        {children}
        <DropdownMenuItem
          onSelect={() => void onPositionChange(position === 'left' ? 'right' : 'left').catch(tellFailure)}
        >
          <ArrowLeftRightIcon aria-hidden />
          {t('chat.topics.pane_position')}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={onOpenHistory}>
          <HistoryIcon aria-hidden />
          {t('history.records.shortTitle')}
        </DropdownMenuItem>
        {resourceMenuItems.map(({ id, icon, label, onSelect }) => (
          <DropdownMenuItem key={id} onSelect={onSelect}>
            {icon}
            {label}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

import { ArrowLeftRightIcon, HistoryIcon, ListFilterIcon } from 'lucide-react'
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

const tell = (error: unknown) => void toast.error(formatErrorMessage(error))

/** How the chats are listed, and the way to all of them. Shows itself with the pointer or the keyboard. */
export function TopicListMenu({ onOpenHistory }: { onOpenHistory: () => void }) {
  const { t } = useTranslation()
  const [mode, setMode] = usePreference('ui.topic_list.display_mode')
  const [position, setPosition] = usePreference('ui.topic_list.position')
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
              onValueChange={(next) => void setMode(next as typeof mode).catch(tell)}
            >
              <DropdownMenuRadioItem value="assistant">{t('chat.topics.by_assistant')}</DropdownMenuRadioItem>
              <DropdownMenuRadioItem value="time">{t('chat.topics.by_time')}</DropdownMenuRadioItem>
            </DropdownMenuRadioGroup>
            <DropdownMenuSeparator />
          </>
        )}
        <DropdownMenuItem
          onSelect={() => void setPosition(position === 'left' ? 'right' : 'left').catch(tell)}
        >
          <ArrowLeftRightIcon aria-hidden />
          {t('chat.topics.pane_position')}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={onOpenHistory}>
          <HistoryIcon aria-hidden />
          {t('history.records.shortTitle')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

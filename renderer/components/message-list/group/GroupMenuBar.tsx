import {
  Columns2Icon,
  GalleryHorizontalIcon,
  Grid2X2Icon,
  type LucideIcon,
  Rows2Icon,
  Settings2Icon,
} from 'lucide-react'
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'

import {
  cn,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '@renderer/components/kit'
import { useRequestScrollReadingControl } from '@renderer/components/message/scroll'

import { useMessageListActions, useMessageRenderConfig } from '../context'
import { MessageButton } from '../toolbar/MessageButton'
import type { MessageRenderConfig } from '../preferences'

export type GroupLayout = MessageRenderConfig['multiModelMessageStyle']

const LAYOUTS: Record<GroupLayout, LucideIcon> = {
  fold: GalleryHorizontalIcon,
  horizontal: Columns2Icon,
  vertical: Rows2Icon,
  grid: Grid2X2Icon,
}

interface GroupMenuBarProps {
  layout: GroupLayout
  onLayoutChange: (layout: GroupLayout) => void
  children?: React.ReactNode
}

/** How several answers stand beside each other. */
export function GroupMenuBar({ layout, onLayoutChange, children }: GroupMenuBarProps) {
  const { t } = useTranslation()
  const bar = useRef<HTMLDivElement>(null)
  // Other answers are higher or lower, and the next click is meant for the button beside this one.
  const requestReadingControl = useRequestScrollReadingControl(bar)
  return (
    <div
      ref={bar}
      data-ui="chat.group-menu-bar"
      onClickCapture={() => requestReadingControl()}
      className="flex h-9 items-center justify-between gap-3 overflow-hidden pt-1"
    >
      <div className="min-w-0 flex-1">{children}</div>
      <div
        role="radiogroup"
        aria-label={t('chat.message.layout.label')}
        className="flex shrink-0 items-center transition-opacity [@media(hover:hover)]:opacity-0 group-hover/answers:opacity-100 focus-within:opacity-100 has-data-[state=open]:opacity-100"
      >
        {layout === 'grid' && <MessageGroupSettings />}
        {Object.entries(LAYOUTS).map(([name, icon]) => (
          <MessageButton
            key={name}
            role="radio"
            aria-checked={name === layout}
            icon={icon}
            label={t(`chat.message.layout.${name}`)}
            className={cn(name === layout && 'bg-accent')}
            onClick={() => onLayoutChange(name as GroupLayout)}
          />
        ))}
      </div>
    </div>
  )
}

function MessageGroupSettings() {
  const { t } = useTranslation()
  const { updateRenderConfig } = useMessageListActions()
  const { multiModelGridPopoverTrigger, multiModelGridColumns } = useMessageRenderConfig()
  if (!updateRenderConfig) return null
  return (
    <Popover>
      <PopoverTrigger asChild>
        <MessageButton icon={Settings2Icon} label={t('common.settings')} />
      </PopoverTrigger>
      <PopoverContent align="end" className="grid w-auto grid-cols-[1fr_auto] items-center gap-3 text-sm">
        {t('settings.messages.grid_popover_trigger.label')}
        <Select
          value={multiModelGridPopoverTrigger || 'hover'}
          onValueChange={(value) =>
            updateRenderConfig({ multiModelGridPopoverTrigger: value as 'hover' | 'click' })
          }
        >
          <SelectTrigger aria-label={t('settings.messages.grid_popover_trigger.label')}>
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {(['hover', 'click'] as const).map((value) => (
              <SelectItem key={value} value={value}>
                {t(`settings.messages.grid_popover_trigger.${value}`)}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
        {t('settings.messages.grid_columns')}
        <Select
          value={String(multiModelGridColumns)}
          onValueChange={(value) => updateRenderConfig({ multiModelGridColumns: Number(value) })}
        >
          <SelectTrigger aria-label={t('settings.messages.grid_columns')}>
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {['1', '2', '3', '4', '5', '6'].map((value) => (
              <SelectItem key={value} value={value}>
                {value}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </PopoverContent>
    </Popover>
  )
}

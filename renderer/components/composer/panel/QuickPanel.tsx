import { cutAtWord } from '@shared/utils/cutAtWord'
import { CheckIcon, ChevronRightIcon } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'

import { type ComposerTool, opensList } from './items'
import type { QuickPanelState } from './useQuickPanel'

/** More than fits beside a label. */
const LINE_LENGTH = 160

interface QuickPanelProps {
  panel: QuickPanelState
  /** The CSS name of what it stands at. */
  anchorName: string
}

/** The list at a composer. The focus stays in the text, which names the row that is chosen. */
export function QuickPanel({ panel, anchorName }: QuickPanelProps) {
  const { t } = useTranslation()
  const box = useRef<HTMLDivElement>(null)
  useEffect(() => box.current!.showPopover(), [])
  const { items, title, listId, activeId } = panel
  return (
    <div
      ref={box}
      popover="manual"
      data-ui="ui.quick-panel"
      className="window-no-drag mx-0 my-2 flex max-h-[min(23rem,calc(100%-3.5rem))] flex-col overflow-hidden rounded-xl border bg-popover p-0 text-popover-foreground shadow-lg"
      style={{
        positionAnchor: anchorName,
        positionArea: 'top',
        // Below, where there is more room: the composer of a new conversation stands high up.
        positionTry: 'most-height flip-block',
        width: 'anchor-size(width)',
      }}
      onMouseDown={(event) => event.preventDefault()}
    >
      <div role="listbox" id={listId} aria-label={title} className="min-h-0 flex-1 overflow-y-auto p-1">
        {items.map((item) => (
          <QuickPanelRow key={item.id} item={item} panel={panel} isCurrent={item.id === activeId} />
        ))}
      </div>
      <div
        aria-hidden
        data-ui="ui.quick-panel-footer"
        className="@container shrink-0 border-t px-3 py-1.5 text-xs text-muted-foreground"
      >
        <div className="flex items-center gap-3">
          <span className="min-w-0 flex-1 truncate">{title}</span>
          <span className="@max-md:hidden">ESC {t('settings.quickPanel.close')}</span>
          <span className="@max-md:hidden">▲▼ {t('settings.quickPanel.select')}</span>
          <span className="@max-md:hidden">
            Tab/↩{'\uFE0E'} {t('settings.quickPanel.confirm')}
          </span>
        </div>
      </div>
    </div>
  )
}

function QuickPanelRow({
  item,
  panel,
  isCurrent,
}: {
  item: ComposerTool
  panel: QuickPanelState
  isCurrent: boolean
}) {
  const row = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isCurrent) row.current!.scrollIntoView({ block: 'nearest' })
  }, [isCurrent])
  const { label, description, icon, suffix, isActive, isDisabled, disabledReason } = item
  const about = isDisabled && disabledReason ? disabledReason : description
  // Screen readers would say all of it, where others see one line.
  const shortly = typeof about === 'string' ? cutAtWord(about, LINE_LENGTH) : about
  return (
    <div
      ref={row}
      role="option"
      id={panel.rowId(item)}
      data-ui="ui.quick-panel-row.button"
      aria-selected={isCurrent}
      aria-checked={isActive}
      aria-disabled={isDisabled}
      className={cn(
        'flex h-8 items-center gap-2.5 rounded-lg px-2 text-sm select-none [&_svg]:size-4 [&_svg]:shrink-0',
        isCurrent && 'bg-accent text-accent-foreground',
        isDisabled ? 'cursor-not-allowed opacity-50' : 'cursor-pointer',
      )}
      onMouseMove={() => !isDisabled && !isCurrent && panel.setActiveId(item.id)}
      onClick={() => panel.choose(item)}
    >
      <span className="inline-flex size-4 shrink-0 items-center justify-center">{icon}</span>
      <span className={cn('truncate', shortly ? 'max-w-[68%] shrink-0' : 'flex-1')}>{label}</span>
      {shortly && <span className="min-w-0 flex-1 truncate text-xs text-muted-foreground">{shortly}</span>}
      {suffix ??
        (isActive ? (
          <CheckIcon aria-hidden />
        ) : (
          opensList(item) && !isDisabled && <ChevronRightIcon aria-hidden />
        ))}
    </div>
  )
}

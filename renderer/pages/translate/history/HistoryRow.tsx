import type { TranslateHistory, UpdateTranslateHistory } from '@shared/data/translate'
import { ArrowRightIcon, StarIcon, Trash2Icon } from 'lucide-react'
import { type KeyboardEvent, useId } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'
import { previewMarkdown } from '@renderer/components/message/markdown/source/markdownToPlainText'

import { IconButton } from '../IconButton'

/** More than a row has room for. */
const SHOWN_LENGTH = 200
const cut = (text: string): string => (text.length > SHOWN_LENGTH ? `${text.slice(0, SHOWN_LENGTH)}…` : text)

interface HistoryItem extends TranslateHistory {
  _sourceEmoji: string
  _sourceLabel: string
  _targetEmoji: string
  _targetLabel: string
  _createdAtLabel: string
}

interface HistoryRowProps {
  item: HistoryItem
  onSelect: (id: string) => void
  onUpdate: (id: string, changes: UpdateTranslateHistory) => Promise<unknown>
  onRemove: (id: string) => Promise<unknown>
}

export function HistoryRow({ item, onSelect, onUpdate, onRemove }: HistoryRowProps) {
  const { t } = useTranslation()
  const textId = useId()
  // Texts that come from documents have headings and the like.
  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    onSelect(item.id)
  }
  const ignoreFailure = () => {
    // The person has been told, and the row shows what is stored.
  }
  const toggleStar = () => void onUpdate(item.id, { star: !item.star }).catch(ignoreFailure)
  const remove = () => void onRemove(item.id).catch(ignoreFailure)
  return (
    <div className="group relative">
      <div
        role="button"
        tabIndex={0}
        data-ui="translate.history-row.button"
        className="flex flex-col gap-0.5 rounded-md px-2 py-1.5 text-sm select-none hover:bg-sidebar-accent"
        onClick={() => onSelect(item.id)}
        onKeyDown={handleKey}
      >
        <span
          className={cn(
            'flex items-center gap-1 text-xs text-muted-foreground group-focus-within:pr-13 group-hover:pr-13',
            item.star && 'pr-7',
          )}
        >
          <span title={item._sourceLabel} className="min-w-0 truncate">
            <span aria-hidden>{item._sourceEmoji}</span> {item._sourceLabel}
          </span>
          <ArrowRightIcon aria-hidden className="size-3 shrink-0" />
          <span title={item._targetLabel} className="min-w-0 truncate">
            <span aria-hidden>{item._targetEmoji}</span> {item._targetLabel}
          </span>
        </span>
        <span id={textId} title={cut(item.sourceText)} className="truncate">
          {previewMarkdown(cut(item.sourceText))}
        </span>
        <span className="flex items-baseline gap-2 text-muted-foreground">
          <span title={cut(item.targetText)} className="min-w-0 flex-1 truncate">
            {previewMarkdown(cut(item.targetText))}
          </span>
          <time className="shrink-0 text-xs" dateTime={item.createdAt}>
            {item._createdAtLabel}
          </time>
        </span>
      </div>
      <div
        className={cn(
          'absolute top-0.5 right-0.5 flex',
          !item.star && 'opacity-0 group-focus-within:opacity-100 group-hover:opacity-100',
        )}
      >
        <IconButton
          aria-label={t('common.delete')}
          aria-describedby={textId}
          className="hidden group-focus-within:flex group-hover:flex"
          onClick={remove}
        >
          <Trash2Icon aria-hidden />
        </IconButton>
        <IconButton
          tone="star"
          active={item.star}
          aria-pressed={item.star}
          aria-label={t('translate.history.star')}
          aria-describedby={textId}
          onClick={toggleStar}
        >
          <StarIcon aria-hidden className={item.star ? 'fill-current' : undefined} />
        </IconButton>
      </div>
    </div>
  )
}

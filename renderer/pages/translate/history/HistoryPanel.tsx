import type { TranslateHistory } from '@shared/data/translate'
import { StarIcon, Trash2Icon } from 'lucide-react'
import { useDeferredValue, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, popup, Scrollbar, SearchInput, NoResults } from '@renderer/components/kit'
import { useLanguageLabels } from '@renderer/components/translate'
import { formatMomentShort } from '@renderer/i18n/formats'

import { IconButton } from '../IconButton'
import { HistoryRow } from './HistoryRow'
import { useTranslateHistories } from './useTranslateHistories'
import { useTranslateHistory } from './useTranslateHistory'

/** Earlier translations, to be found and taken up again. */
export function HistoryPanel({ onSelect }: { onSelect: (history: TranslateHistory) => void }) {
  const { t } = useTranslation()
  const [search, setSearch] = useState('')
  const [star, setStar] = useState(false)
  const histories = useTranslateHistories({ search: useDeferredValue(search), star })
  const { update, remove, clear } = useTranslateHistory({ clear: { rethrowError: false } })
  const { getLanguage, getLabel } = useLanguageLabels()
  const isFiltered = Boolean(search.trim()) || star

  const askToClear = async () => {
    const isSure = await popup.confirmDeletion({
      title: t('translate.history.clear_title'),
      content: t('translate.history.clear_confirm'),
    })
    if (isSure) await clear()
  }
  const describe = (item: TranslateHistory) => {
    const source = getLanguage(item.sourceLanguage ?? undefined)
    const target = getLanguage(item.targetLanguage ?? undefined)
    return {
      ...item,
      _sourceEmoji: source.emoji,
      _sourceLabel: getLabel(source),
      _targetEmoji: target.emoji,
      _targetLabel: getLabel(target),
      _createdAtLabel: formatMomentShort(item.createdAt),
    }
  }
  return (
    <nav
      data-ui="translate.history"
      aria-label={t('translate.history.title')}
      className="flex w-[min(var(--topic-list-width),32vw)] shrink-0 flex-col"
    >
      <div className="flex h-(--navbar-height) items-center gap-0.5 px-2.5">
        <SearchInput
          size="sm"
          isPlain
          value={search}
          onValueChange={setSearch}
          placeholder={t('translate.history.search')}
          className="min-w-0 flex-1"
        />
        <IconButton
          tone="star"
          active={star}
          aria-pressed={star}
          aria-label={t('translate.history.starred')}
          onClick={() => setStar(!star)}
        >
          <StarIcon aria-hidden className={star ? 'fill-current' : undefined} />
        </IconButton>
        <IconButton
          tone="destructive"
          aria-label={t('translate.history.clear')}
          disabled={histories.total === 0}
          onClick={() => void askToClear()}
        >
          <Trash2Icon aria-hidden />
        </IconButton>
      </div>
      <Scrollbar className="min-h-0 flex-1 [scrollbar-gutter:auto]">
        <div className="flex flex-col gap-0.5 px-2.5 pb-2.5">
          {histories.items.map((item) => (
            <HistoryRow
              key={item.id}
              item={describe(item)}
              onSelect={() => onSelect(item)}
              onUpdate={update}
              onRemove={remove}
            />
          ))}
          {histories.status === 'ready' && histories.items.length === 0 && (
            <p className="px-2 py-3 text-sm text-muted-foreground">
              {isFiltered ? <NoResults /> : t('translate.history.empty')}
            </p>
          )}
          {histories.hasMore && (
            <Button
              variant="ghost"
              size="sm"
              disabled={histories.isLoadingMore}
              onClick={() => void histories.loadMore()}
            >
              {t('translate.history.load_more')}
            </Button>
          )}
        </div>
      </Scrollbar>
    </nav>
  )
}

import { ClockIcon, HistoryIcon, LoaderCircleIcon, SparklesIcon, XIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Alert, Button, EmptyState, Scrollbar, SearchInput } from '@renderer/components/kit'
import { labelled } from '@renderer/i18n/formats'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'

import { RecallResultCard } from './RecallResultCard'
import { formatRecallPercent, formatRecallScore } from './scores'
import { type RecallResult, useRecallTest } from './useRecallTest'

type RecallTest = ReturnType<typeof useRecallTest>

/** Asks a base a question, to see what a model would get. */
export function RecallTestPanel({ baseId }: { baseId: string }) {
  const { t } = useTranslation()
  const test = useRecallTest(baseId)
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-2 px-6">
      <form
        role="search"
        className="mx-auto flex w-full max-w-3xl shrink-0 gap-2"
        onSubmit={(event) => {
          event.preventDefault()
          void test.search(test.query)
        }}
      >
        <div className="min-w-0 flex-1">
          <SearchInput
            autoFocus
            value={test.query}
            placeholder={t('knowledge.recall.placeholder')}
            onValueChange={test.setQuery}
          />
        </div>
        <Button type="submit" disabled={!test.query.trim()}>
          {t('common.search')}
        </Button>
      </form>
      <Scrollbar
        data-ui="knowledge.recall-test-body"
        className="-mx-6 flex min-h-0 flex-1 flex-col px-4 pb-6 [scrollbar-gutter:stable_both-edges]"
      >
        <RecallTestBody test={test} />
      </Scrollbar>
    </div>
  )
}

function RecallTestBody({ test }: { test: RecallTest }) {
  const { t } = useTranslation()
  const { isSearching, error, result } = test
  if (isSearching) {
    return (
      <div
        role="status"
        data-ui="knowledge.recall-searching-state"
        className="flex flex-1 flex-col items-center justify-center gap-2 py-12 text-sm text-muted-foreground"
      >
        <LoaderCircleIcon aria-hidden size={20} className="animate-spin text-primary" />
        {t('knowledge.recall.searching')}
      </div>
    )
  }
  if (error) return <Alert type="error" showIcon message={error} className="mx-auto mt-2 max-w-3xl" />
  if (result) return <RecallResults result={result} />
  if (test.history.length > 0) return <RecallHistoryList test={test} />
  return (
    <EmptyState
      preset="no-result"
      title={t('knowledge.recall.empty_title')}
      description={t('knowledge.recall.empty_description')}
    />
  )
}

function RecallResults({ result }: { result: RecallResult }) {
  const { t } = useTranslation()
  const { results, scoreKind, duration, modelFailure } = result
  const topScore = results[0]?.score ?? 0
  const score = results.length > 0 ? formatRecallPercent(topScore) : formatRecallScore(topScore)
  return (
    <div data-ui="knowledge.recall-results" className="mx-auto w-full max-w-3xl rounded-xl border bg-card">
      <p
        role="status"
        data-ui="knowledge.recall-result-summary"
        className="flex flex-wrap items-center gap-x-4 gap-y-1 px-4 py-2.5 text-xs text-muted-foreground"
      >
        <span className="flex items-center gap-1.5">
          <SparklesIcon aria-hidden size={12} />
          {t('knowledge.recall.result_count', { count: results.length })}
        </span>
        <span className="sr-only">, </span>
        <span className="flex items-center gap-1.5">
          <ClockIcon aria-hidden size={12} />
          {t('knowledge.recall.duration', { duration })}
        </span>
        <span className="sr-only">, </span>
        <span>
          {scoreKind === 'ranking'
            ? t('knowledge.recall.ranking_only')
            : t('knowledge.recall.top_score', { score })}
        </span>
      </p>
      {modelFailure && (
        <p role="alert" className="px-4 pb-2.5 text-xs text-warning">
          {formatErrorMessageWithPrefix(modelFailure, t('message.error.get_embedding_dimensions'))}
        </p>
      )}
      {results.map((found, index) => (
        <RecallResultCard key={found.id} result={found} index={index} />
      ))}
    </div>
  )
}

function RecallHistoryList({ test }: { test: RecallTest }) {
  const { t } = useTranslation()
  return (
    <div data-ui="knowledge.recall-history-list" className="mx-auto w-full max-w-3xl">
      <div className="flex h-8 items-center justify-between px-2 text-xs text-muted-foreground">
        {t('knowledge.recall.history_title')}
        <button type="button" className="hover:text-destructive" onClick={test.clearHistory}>
          {t('knowledge.recall.history_clear')}
        </button>
      </div>
      <ul>
        {test.history.map(({ id, query }) => (
          <li key={id} className="group/row flex h-9 items-center rounded-md pr-1 hover:bg-accent">
            <button
              type="button"
              className="flex h-full min-w-0 flex-1 items-center gap-2 px-2 text-left text-sm"
              onClick={() => void test.search(query)}
            >
              <HistoryIcon aria-hidden size={14} className="shrink-0 text-icon" />
              <span dir="auto" className="truncate">
                {query}
              </span>
            </button>
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label={labelled(t('knowledge.recall.history_remove'), query)}
              className="size-6 opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100"
              onClick={() => test.removeHistory(id)}
            >
              <XIcon aria-hidden />
            </Button>
          </li>
        ))}
      </ul>
    </div>
  )
}

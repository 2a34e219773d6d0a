import type { NotesSearchMatch } from '@shared/ipc/notes'
import { FileTextIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { DynamicVirtualList, NoResults } from '@renderer/components/kit'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'

import { useNotesActions, useNotesList } from '../useNotesPage'
import { type NotesSearchResult, useNotesSearch } from '../useNotesSearch'

/** So many places of a note are shown. */
const SHOWN_MATCHES = 3

export function SearchResults({ keyword, useRegex }: { keyword: string; useRegex: boolean }) {
  const { t } = useTranslation()
  const { results, fault } = useNotesSearch(keyword, useRegex)
  if (fault || results?.length === 0) {
    return (
      <p className="px-4.5 py-6 text-center text-sm text-muted-foreground">
        <NoResults text={fault && t(fault)} />
      </p>
    )
  }
  return (
    <DynamicVirtualList
      role="list"
      aria-label={t('notes.search_results')}
      list={results ?? []}
      estimateSize={() => 72}
      getItemKey={(index) => results![index]!.id}
      className="min-h-0 flex-1 px-2.5 pb-2.5"
    >
      {(result) => <Result result={result} />}
    </DynamicVirtualList>
  )
}

function Result({ result }: { result: NotesSearchResult }) {
  const { selectedId } = useNotesList()
  const { select } = useNotesActions()
  const show = ({ lineNumber, lineContent }: NotesSearchMatch) =>
    void EventEmitter.emit(EVENT_NAMES.LOCATE_NOTE_LINE, { noteId: result.id, lineNumber, lineContent })
  return (
    <div role="listitem" className="pb-1">
      <button
        type="button"
        aria-current={result.id === selectedId ? 'page' : undefined}
        className="flex h-7 w-full items-center gap-1.5 rounded-md px-2 text-left text-sm hover:bg-sidebar-accent/60 aria-[current=page]:bg-sidebar-accent"
        onClick={() => (result.matches[0] ? show(result.matches[0]) : select(result))}
      >
        <FileTextIcon size={15} aria-hidden className="shrink-0 text-icon" />
        <span dir="auto" title={result.treePath} className="truncate">
          {result.name}
        </span>
        <span dir="auto" className="ml-auto max-w-1/2 truncate text-xs text-muted-foreground">
          {result.treePath.split('/').slice(1, -1).join(' / ')}
        </span>
      </button>
      {result.matches.slice(0, SHOWN_MATCHES).map((match) => (
        <button
          key={`${match.lineNumber}:${match.context}:${match.matchStart}`}
          type="button"
          className="block w-full truncate rounded-md py-0.5 pr-2 pl-7.5 text-left text-xs text-muted-foreground hover:bg-sidebar-accent/60"
          onClick={() => show(match)}
        >
          {match.context.slice(0, match.matchStart)}
          <mark className="rounded-xs bg-warning/30 text-foreground">
            {match.context.slice(match.matchStart, match.matchEnd)}
          </mark>
          {match.context.slice(match.matchEnd)}
        </button>
      ))}
    </div>
  )
}

import { closeHistory } from '@tiptap/pm/history'
import { ALargeSmallIcon, ChevronDownIcon, ChevronUpIcon, WholeWordIcon, XIcon } from 'lucide-react'
import {
  type KeyboardEvent,
  type RefObject,
  useCallback,
  useDeferredValue,
  useEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { useTranslation } from 'react-i18next'

import { useLatest } from '@renderer/hooks/useLatest'

import { Button, cn, IconButton, Input, isMac, readCommandKey, say } from '../../kit'
import type { SearchOptions } from '../../message/find'
import type { NoteEditor } from '../NoteEditor'
import { findInNote, findReplaceable, type NoteMatch } from './findInNote'
import { clearMarks, markMatches, scrollToMatch } from './showMatches'

interface NoteSearchProps {
  editor: NoteEditor
  field: RefObject<HTMLInputElement | null>
  container: RefObject<HTMLElement | null>
  editable: boolean
  onClose: () => void
}

/** Finds words in the note as it looks, and puts others in their place. */
export function NoteSearch({ editor, field, container, editable, onClose }: NoteSearchProps) {
  const { t } = useTranslation()
  const { tiptap } = editor
  const [text, setText] = useState(() => readSelectedWords(editor))
  const [replacement, setReplacement] = useState('')
  const [options, setOptions] = useState<SearchOptions>({})
  const doc = useSyncExternalStore(
    useCallback((listener) => editor.subscribe(listener), [editor]),
    () => tiptap.state.doc,
  )
  const searched = useDeferredValue(text)
  const read = useDeferredValue(doc)
  const matches = useMemo(() => findInNote(read, searched, options), [read, searched, options])

  /** The first match from here on is the current one. */
  const [start, setStart] = useState(() => tiptap.state.selection.from)
  const index = matches.length
    ? Math.max(
        0,
        matches.findIndex(({ from }) => from >= start),
      )
    : -1
  const current = matches[index]

  const show = useLatest((match: NoteMatch | undefined) => {
    if (match && container.current) void scrollToMatch(tiptap.view, match, container.current)
  })
  // Not at each letter that is written in the note meanwhile.
  useEffect(() => show.current(current), [show, searched, options, start]) // oxlint-disable-line react-hooks/exhaustive-deps
  useEffect(() => {
    // The editor has drawn what it was told, which may be newer than what was searched.
    if (read === tiptap.state.doc) markMatches(tiptap.view, matches, index)
  }, [tiptap, read, matches, index])
  useEffect(() => clearMarks, [])
  // Screen readers drop '0/0' with the next letter.
  const isMissing = searched !== '' && matches.length === 0
  useEffect(() => (isMissing ? say(t('common.no_results')) : undefined), [isMissing, searched, t])

  const go = (step: number) => {
    const next = matches[(index + step + matches.length) % matches.length]
    if (!next) return
    setStart(next.from)
    // The same one again, after the reader has scrolled away.
    if (next.from === start) show.current(next)
  }
  const close = () => {
    onClose()
    // The writer goes on at what was found.
    if (current && read === tiptap.state.doc) tiptap.commands.setTextSelection(current)
    tiptap.view.focus()
  }
  /** What the next undo is for: the note, or the field in which somebody writes. */
  const hasReplaced = useRef(false)
  const undo = (event: KeyboardEvent<HTMLElement>) => {
    const isUndo = (isMac ? event.metaKey : event.ctrlKey) && readCommandKey(event.nativeEvent) === 'z'
    if (!isUndo || !hasReplaced.current) return
    event.preventDefault()
    tiptap.commands[event.shiftKey ? 'redo' : 'undo']()
  }
  const replace = (replaced: readonly NoteMatch[]) => {
    if (read !== tiptap.state.doc || !replaced[0]) return
    const tr = closeHistory(tiptap.state.tr)
    for (const { from, to } of replaced.toReversed()) {
      // A link stays one when all of its words are replaced.
      const [first, last] = [read.nodeAt(from)!, read.nodeAt(to - 1)!]
      const marks = first.marks.filter((mark) => mark.isInSet(last.marks))
      tr.replaceWith(from, to, replacement ? tiptap.schema.text(replacement, marks) : [])
    }
    tiptap.view.dispatch(tr)
    hasReplaced.current = true
    setStart(replaced[0].from + replacement.length)
  }

  const handleKey = (event: KeyboardEvent<HTMLElement>, onEnter: (isBack: boolean) => void) => {
    if (event.nativeEvent.isComposing || event.key !== 'Enter') return
    event.preventDefault()
    onEnter(event.shiftKey)
  }
  const toggle = (name: keyof SearchOptions) => setOptions((known) => ({ ...known, [name]: !known[name] }))
  // The last one that is replaced doesn't take the keyboard along.
  const buttonState = { 'aria-disabled': !current, className: cn(!current && 'opacity-50') }
  const fieldLook = 'h-8 w-52 border-none shadow-none focus-visible:ring-0'
  return (
    <search
      data-ui="ui.note-search"
      className="absolute top-2 right-4 z-10 flex max-w-[calc(100%-2rem)] flex-col gap-0.5 rounded-xl border bg-popover p-1 font-sans shadow-lg"
      onInput={() => (hasReplaced.current = false)}
      onKeyDown={(event) => {
        undo(event)
        if (event.key !== 'Escape' || event.nativeEvent.isComposing) return
        event.stopPropagation()
        close()
      }}
    >
      <div className="flex items-center gap-0.5">
        <Input
          ref={field}
          autoFocus
          value={text}
          aria-label={t('common.search')}
          placeholder={t('common.search')}
          className={fieldLook}
          onFocus={(event) => event.target.select()}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => handleKey(event, (isBack) => go(isBack ? -1 : 1))}
        />
        <span role="status" className="min-w-12 px-1 text-center text-xs text-muted-foreground tabular-nums">
          {searched && `${index + 1}/${matches.length}`}
        </span>
        <IconButton
          label={t('chat.message.search.case_sensitive')}
          aria-pressed={options.caseSensitive === true}
          className={cn(options.caseSensitive && 'bg-accent')}
          onClick={() => toggle('caseSensitive')}
        >
          <ALargeSmallIcon size={15} />
        </IconButton>
        <IconButton
          label={t('chat.message.search.whole_word')}
          aria-pressed={options.wholeWord === true}
          className={cn(options.wholeWord && 'bg-accent')}
          onClick={() => toggle('wholeWord')}
        >
          <WholeWordIcon size={15} />
        </IconButton>
        <IconButton label={t('common.previous')} onClick={() => go(-1)}>
          <ChevronUpIcon size={15} />
        </IconButton>
        <IconButton label={t('common.next')} onClick={() => go(1)}>
          <ChevronDownIcon size={15} />
        </IconButton>
        <IconButton label={t('common.close')} onClick={close}>
          <XIcon size={15} />
        </IconButton>
      </div>
      {editable && (
        <div className="flex items-center gap-0.5">
          <Input
            value={replacement}
            aria-label={t('code_block.replace')}
            placeholder={t('code_block.replace')}
            className={fieldLook}
            onChange={(event) => setReplacement(event.target.value)}
            onKeyDown={(event) => handleKey(event, () => current && replace([current]))}
          />
          <Button variant="ghost" size="sm" {...buttonState} onClick={() => current && replace([current])}>
            {t('code_block.replace')}
          </Button>
          <Button
            variant="ghost"
            size="sm"
            {...buttonState}
            onClick={() => replace(findReplaceable(read, matches, searched))}
          >
            {t('code_block.replace_all')}
          </Button>
        </div>
      )}
    </search>
  )
}

/** What people have selected is what they look for, unless it is a long passage. */
function readSelectedWords({ tiptap: { state } }: NoteEditor): string {
  const { from, to, $from, $to } = state.selection
  return $from.sameParent($to) && to - from < 100 ? state.doc.textBetween(from, to, ' ', ' ') : ''
}

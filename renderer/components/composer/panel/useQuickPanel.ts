import { CJK } from '@shared/markdown/remarkCjk'
import { useEffect, useEffectEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { pointToRow } from '@renderer/components/kit'
import { formatErrorMessage } from '@renderer/services/errors'
import { loggerService } from '@renderer/services/LoggerService'

import type { ComposerEditor } from '../editor/ComposerEditor'
import { usePinyin } from './usePinyin'
import { type ComposerMenu, type ComposerTool, opensList, searchTools } from './items'

const logger = loggerService.withContext('QuickPanel')

interface Opened {
  menu: ComposerMenu['trigger']
  /** The lists within lists that lead to the one that is shown. */
  path: readonly string[]
  /** Where in the text the search begins. */
  anchor: number
  /** The character that opened it, while it stands in the text. */
  trigger: string
  /** Something was chosen, and more may be. */
  hasChosen?: boolean
}

const NOTHING: readonly ComposerTool[] = []
const ROWS_A_PAGE = 7
/** The editor takes over a composed word a little after its end. */
const WORD_MS = 50
/**
 * Korean and Vietnamese are written as they are read, and the last syllable stays open until the next key; it counts after
 * a moment. Outside of a Vietnamese window, letters without accents may as well be on their way to Chinese ones.
 */
const READABLE = /(?:[ㄱ-ㆎ가-힣]|[à-ãè-êìíò-õùúýăđĩũơưạ-ỹ]\p{Script=Latin}*)$/iu
const SYLLABLE_MS = 200

/** The list that opens above a composer. The search for it is typed into the text and taken out of it again. */
export function useQuickPanel(editor: ComposerEditor, menus: readonly ComposerMenu[]) {
  const [opened, setOpened] = useState<Opened>()
  const [query, setQuery] = useState('')
  const [activeId, setActiveId] = useState<string>()
  /** Enter came before the list was that of all letters. */
  const takesFirst = useRef(false)
  const id = useId()

  const menu = opened && menus.find(({ trigger }) => trigger === opened.menu)
  const lists: Pick<ComposerTool, 'label' | 'items' | 'search'>[] = menu ? [menu] : []
  for (const step of opened?.path ?? []) {
    const list = lists.at(-1)?.items?.find((item) => item.id === step)
    if (list) lists.push(list)
  }
  const { items: given = NOTHING, search } = lists.at(-1) ?? {}
  const { found, isAnswered } = useSearch(search, query)
  const { t, i18n } = useTranslation()
  const toPinyin = usePinyin(query)
  const rows = [...searchTools(given, query, toPinyin), ...(found ?? NOTHING)]
  // Sentences, and words after a choice, are the message itself when they find nothing.
  const isMessage = query.trim() !== '' && (opened?.hasChosen || /\S\s/.test(query))
  // A list that was opened on purpose says that it is empty.
  if (rows.length === 0 && opened?.path.length && !(search && !found) && !isMessage) {
    rows.push({ id: 'empty', label: t('common.no_results'), isDisabled: true })
  }
  // What was found stands where it was found; without a search some rows stand below all others.
  const items = query
    ? rows
    : rows.toSorted((a, b) => Number(a.isFixedToBottom ?? 0) - Number(b.isFixedToBottom ?? 0))
  const selectable = items.filter(({ isDisabled }) => !isDisabled)
  const active = selectable.find((item) => item.id === activeId) ?? selectable[0]
  const isVisible = menu !== undefined && items.length > 0

  const close = () => {
    takesFirst.current = false
    setOpened(undefined)
    setQuery('')
    setActiveId(undefined)
  }
  const open = (trigger: string, path: readonly string[] = []) => {
    editor.focus()
    setOpened({ menu: trigger, path, anchor: editor.getCursorOffset(), trigger: '' })
    setQuery('')
    setActiveId(undefined)
  }
  const takeOutQuery = ({ anchor }: Opened) => {
    const cursor = editor.getCursorOffset()
    if (cursor > anchor) editor.deleteTriggerRange({ from: anchor, to: cursor })
  }
  const choose = (item: ComposerTool) => {
    if (!opened || item.isDisabled) return
    takeOutQuery(opened)
    setQuery('')
    if (opensList(item)) {
      setOpened({ ...opened, path: [...opened.path, item.id], trigger: '' })
      setActiveId(undefined)
      return
    }
    if (!item.keepsPanelOpen) close()
    item.run?.({ editor })
    if (!item.keepsPanelOpen) return
    // What was chosen may stand in the text now, and isn't part of the next search.
    setOpened({ ...opened, anchor: editor.getCursorOffset(), trigger: '', hasChosen: true })
    setQuery('')
  }

  /** What was typed just now, if anything, begins at `start`. */
  const readQuery = (start?: number) => {
    const text = editor.getText()
    const cursor = editor.getCursorOffset()
    if (opened) {
      const typed = text.slice(opened.anchor, cursor)
      const isOver =
        cursor < opened.anchor || !typed.startsWith(opened.trigger) || (opened.trigger && /\s/.test(typed))
      if (isOver) return close()
      const next = typed.slice(opened.trigger.length)
      if (next !== query) takesFirst.current = false
      setQuery(next)
    } else if (start !== undefined) {
      const typed = text.slice(start, cursor)
      const trigger = typed.slice(0, 1)
      // Input methods write some signs as wide as their letters.
      const found = menus.find((candidate) => candidate.trigger === trigger.normalize('NFKC'))
      if (!found || /\s/.test(typed) || !mayBegin(found.trigger, text.slice(0, start))) return
      setOpened({ menu: found.trigger, path: [], anchor: start, trigger })
      setQuery(typed.slice(1))
    }
  }
  const follow = useEffectEvent(readQuery)
  const leave = useEffectEvent(close)
  const isReadable = useEffectEvent((text: string) =>
    (i18n.language === 'vi-VN' ? /\p{L}$/u : READABLE).test(text),
  )
  const takeFirst = useEffectEvent(() => {
    if (!takesFirst.current || !isAnswered) return
    takesFirst.current = false
    if (active) choose(active)
    else close()
  })
  useEffect(() => {
    const timer = setTimeout(() => takeFirst())
    return () => clearTimeout(timer)
  }, [query, isAnswered])
  useEffect(() => {
    let length = editor.getText().length
    let timer: ReturnType<typeof setTimeout> | undefined
    const endInput = editor.subscribeInput(({ isComposing, cause }) => {
      const before = length
      length = editor.getText().length
      // Neither a pasted text nor a draft that is back opens a list.
      const isTyped = cause === 'user-input' && length === before + 1
      if (!isComposing) follow(isTyped ? editor.getCursorOffset() - 1 : undefined)
      else if (isReadable(editor.getText().slice(0, editor.getCursorOffset()))) {
        clearTimeout(timer)
        timer = setTimeout(() => follow(), SYLLABLE_MS)
      }
    })
    const { tiptap } = editor
    const onMove = () => {
      if (!editor.isComposing) follow()
    }
    let wordStart = 0
    const onWordStart = () => (wordStart = editor.getCursorOffset())
    const onWord = () => {
      clearTimeout(timer)
      timer = setTimeout(() => {
        if (!editor.isComposing) follow(wordStart)
      }, WORD_MS)
    }
    const onBlur = () => leave()
    tiptap.on('selectionUpdate', onMove)
    tiptap.on('blur', onBlur)
    editor.element.addEventListener('compositionstart', onWordStart)
    editor.element.addEventListener('compositionend', onWord)
    return () => {
      endInput()
      clearTimeout(timer)
      editor.element.removeEventListener('compositionstart', onWordStart)
      editor.element.removeEventListener('compositionend', onWord)
      tiptap.off('selectionUpdate', onMove)
      tiptap.off('blur', onBlur)
    }
  }, [editor])

  const listId = `${id}-list`
  const activeRowId = active && `${id}-${active.id}`
  useEffect(() => {
    if (isVisible) return pointToRow(editor.tiptap.view.dom, listId, activeRowId)
  }, [editor, isVisible, listId, activeRowId])

  /** True when the panel has used the key. */
  const onKeyDown = ({ key, shiftKey }: KeyboardEvent): boolean => {
    if (!isVisible || !opened) return false
    const step = { ArrowUp: -1, ArrowDown: 1, PageUp: -ROWS_A_PAGE, PageDown: ROWS_A_PAGE }[key]
    if (step) {
      const place = active ? selectable.indexOf(active) : -1
      const next = place + step
      const isOneStep = Math.abs(step) === 1
      const last = selectable.length - 1
      const wrapped = isOneStep
        ? (next + selectable.length) % selectable.length
        : Math.min(last, Math.max(0, next))
      setActiveId(selectable[wrapped]?.id)
      return true
    }
    if (key === 'Escape') {
      close()
      return true
    }
    if (key === 'Backspace' && opened.path.length > 0 && !query) {
      setOpened({ ...opened, path: opened.path.slice(0, -1) })
      return true
    }
    if ((key === 'Enter' && !shiftKey) || key === 'Tab') {
      const typed = editor.getText().slice(opened.anchor + opened.trigger.length, editor.getCursorOffset())
      if (typed !== query || !isAnswered) {
        // The list is still that of fewer letters. The same key may have ended a Korean syllable.
        readQuery()
        takesFirst.current = true
      } else if (active) choose(active)
      else if (opened.trigger) {
        // It was a word of the message, as in "see you @home".
        close()
        return false
      }
      return true
    }
    return false
  }

  const isOpen = (trigger: string, path: readonly string[] = []) =>
    isVisible && opened?.menu === trigger && opened.path.join() === path.join()

  return {
    isVisible,
    isOpen,
    title: lists.map(({ label }) => label).join(' / '),
    items,
    activeId: active?.id,
    listId,
    rowId: (item: ComposerTool) => `${id}-${item.id}`,
    choose,
    setActiveId,
    onKeyDown,
    close,
    /** Opens one of the menus, or a list within it; closes what it has opened before. */
    toggle: (trigger: string, path?: readonly string[]) =>
      isOpen(trigger, path) ? close() : open(trigger, path),
  }
}

export type QuickPanelState = ReturnType<typeof useQuickPanel>

/** "me@home" is no search, nor is "和/或". Where no blanks stand between words, "@" needs none either. */
const mayBegin = (trigger: string, before: string): boolean =>
  /(?:^|\s)$/.test(before) || (trigger === '@' && CJK.test(before.slice(-1)))

/** What somebody else finds for the query; late answers to earlier ones are dropped. */
function useSearch(search: ComposerTool['search'], query: string) {
  const { t } = useTranslation()
  const [answer, setAnswer] = useState<{ search: unknown; query: string; items: readonly ComposerTool[] }>()
  const fail = useEffectEvent((error: unknown): readonly ComposerTool[] => {
    logger.warn('Failed to load composer suggestion items', error)
    const description = formatErrorMessage(error)
    return [{ id: 'error', label: t('common.error'), description, isDisabled: true }]
  })
  useEffect(() => {
    if (!search) return
    let isWanted = true
    search(query.trim())
      .catch((error: unknown) => fail(error))
      .then((items) => isWanted && setAnswer({ search, query, items }))
      .catch(() => {}) // Nothing here can fail.
    return () => void (isWanted = false)
  }, [search, query])
  const current = answer?.search === search ? answer : undefined
  return { found: current?.items, isAnswered: !search || current?.query === query }
}

import { closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete'
import { defaultKeymap, history, historyKeymap, indentWithTab } from '@codemirror/commands'
import {
  bracketMatching,
  foldGutter,
  foldKeymap,
  HighlightStyle,
  indentOnInput,
  syntaxHighlighting,
} from '@codemirror/language'
import { lintKeymap } from '@codemirror/lint'
import { highlightSelectionMatches, openSearchPanel, search, searchKeymap } from '@codemirror/search'
import { Annotation, EditorState, type Extension, StateEffect, Transaction } from '@codemirror/state'
import {
  drawSelection,
  dropCursor,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightSpecialChars,
  keymap,
  lineNumbers,
  placeholder as placeholderText,
} from '@codemirror/view'
import { tags } from '@lezer/highlight'
import { toLineFeeds } from '@shared/utils/toLineFeeds'
import { useEffect, useImperativeHandle, useLayoutEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { useLatest } from '@renderer/hooks/useLatest'

import { cn } from '../classes'
import { prepareCodeChanges } from './changes'
import { type CodeEditorProps, DEFAULT_FONT_SIZE, type TextPlace } from './CodeEditor'
import { followDirection } from './direction'
import * as framework from './framework'
import { followIndentation } from './indentation'
import {
  provideFramework,
  useBlurHandler,
  useHeightListener,
  useLanguageExtensions,
  useSaveKeymap,
  useScrollToLine,
} from './hooks'
import { lineEnds, readLineEnds, readText, setLineEnds } from './lineEnds'
import { phrases, searchPanelLook } from './searchPanel'

// Gives CodeMirror to the hooks, so that they needn't load it after the first render.
provideFramework(framework)

/** Maximum height of an editor that isn't `expanded`; longer texts scroll inside. */
const FOLDED_HEIGHT = '350px'

const ink = (name: string) => `var(--code-${name})`
const highlighting = HighlightStyle.define([
  { tag: [tags.keyword, tags.modifier, tags.operatorKeyword], color: ink('keyword') },
  { tag: [tags.string, tags.special(tags.string), tags.regexp, tags.character], color: ink('string') },
  { tag: [tags.number, tags.bool, tags.null, tags.atom, tags.unit, tags.color], color: ink('number') },
  { tag: [tags.comment, tags.meta, tags.processingInstruction], color: ink('comment') },
  { tag: [tags.function(tags.variableName), tags.function(tags.propertyName)], color: ink('function') },
  { tag: [tags.typeName, tags.className, tags.namespace, tags.tagName], color: ink('type') },
  { tag: [tags.propertyName, tags.attributeName, tags.labelName], color: ink('property') },
  { tag: [tags.heading], color: ink('keyword'), fontWeight: '600' },
  { tag: [tags.link, tags.url], color: 'var(--link)', textDecoration: 'underline' },
  { tag: tags.strong, fontWeight: '600' },
  { tag: tags.emphasis, fontStyle: 'italic' },
  { tag: tags.strikethrough, textDecoration: 'line-through' },
  { tag: tags.invalid, color: 'var(--destructive-text)' },
])

const look = EditorView.theme({
  '&': { color: 'var(--foreground)', backgroundColor: 'transparent' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { fontFamily: 'var(--font-family-code)', lineHeight: '1.5' },
  '.cm-content': { caretColor: 'var(--foreground)', padding: '4px 0' },
  '.cm-line': { padding: '0 16px 0 8px' },
  '.cm-cursor, .cm-dropCursor': { borderLeftColor: 'var(--foreground)' },
  '&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground': {
    background: 'color-mix(in oklab, var(--primary) 24%, transparent)',
  },
  '.cm-gutters': { backgroundColor: 'transparent', border: 'none', color: 'var(--muted-foreground)' },
  '.cm-lineNumbers .cm-gutterElement': { padding: '0 6px 0 12px', minWidth: '36px' },
  '.cm-activeLineGutter': { backgroundColor: 'transparent', color: 'var(--foreground)' },
  '&:not(.cm-focused) .cm-activeLine': { backgroundColor: 'transparent' },
  '.cm-activeLine': { backgroundColor: 'var(--accent)' },
  '&.cm-focused .cm-matchingBracket': {
    backgroundColor: 'var(--selected)',
    outline: '1px solid var(--ring)',
  },
  '.cm-selectionMatch, .cm-searchMatch': {
    backgroundColor: 'color-mix(in oklab, var(--warning) 35%, transparent)',
  },
  '.cm-placeholder': { color: 'var(--foreground-tertiary)' },
  '.cm-foldPlaceholder': {
    backgroundColor: 'var(--secondary)',
    color: 'var(--muted-foreground)',
    border: 'none',
    padding: '0 6px',
  },
  '.cm-panels, .cm-tooltip': { backgroundColor: 'var(--popover)', color: 'var(--foreground)' },
  '.cm-tooltip': { border: '1px solid var(--border)' },
})

const always: Extension = [
  lineEnds,
  look,
  syntaxHighlighting(highlighting),
  highlightSpecialChars(),
  drawSelection(),
  bracketMatching(),
  // Keeps the cursor above the lower edge, where some pages fade out and hide what is typed.
  EditorView.scrollMargins.of(() => ({ bottom: 24 })),
]
const editing: Extension = [
  history(),
  dropCursor(),
  indentOnInput(),
  closeBrackets(),
  highlightActiveLine(),
  highlightActiveLineGutter(),
  keymap.of([...closeBracketsKeymap, ...historyKeymap, ...defaultKeymap]),
]
const editorKeys: Extension = [
  search({ top: true }),
  searchPanelLook,
  highlightSelectionMatches(),
  keymap.of([...searchKeymap, ...foldKeymap, ...lintKeymap, indentWithTab]),
]
const numbers: Extension = [lineNumbers(), foldGutter()]

/**
 * Marks edits that come from a new `value` instead of typing. They aren't reported by `onChange`, and undo skips them,
 * since it would empty a file that was just loaded.
 */
const byCaller = Annotation.define<true>()

function readPlace(view: EditorView): TextPlace {
  const { state, scrollDOM, documentTop } = view
  const { top, bottom } = scrollDOM.getBoundingClientRect()
  const cursor = view.lineBlockAt(state.selection.main.head)
  const isSeen = documentTop + cursor.top < bottom && documentTop + cursor.bottom > top
  const block = isSeen ? cursor : view.lineBlockAtHeight(top - documentTop)
  return { line: state.doc.lineAt(block.from).number, top: documentTop + block.top - top }
}

/** The CodeMirror editor behind `CodeEditor`, which loads this module on first use. */
export default function Editor({
  value,
  loads,
  language,
  theme,
  fontSize = DEFAULT_FONT_SIZE,
  editable = true,
  autoFocus = false,
  readOnly = false,
  onChange,
  onSave,
  onBlur,
  onHeightChange,
  height,
  minHeight,
  maxHeight,
  expanded = true,
  wrapped = true,
  options = {},
  languageConfig,
  placeholder,
  'aria-label': label,
  className,
  style,
  ref,
}: CodeEditorProps) {
  const { t } = useTranslation()
  const host = useRef<HTMLDivElement>(null)
  const view = useRef<EditorView | null>(null)
  const latest = useLatest({ onChange })
  /** The text that the caller last passed in or was told of. When the same `value` comes back, nothing changes. */
  const known = useRef(value)
  const canEdit = editable && !readOnly

  const languageExtensions = useLanguageExtensions(language, options.lint, languageConfig)
  const saving = useSaveKeymap(onSave)
  const leaving = useBlurHandler(onBlur)
  const growing = useHeightListener(onHeightChange)

  const sizing = useMemo(() => {
    const limit = maxHeight ?? (expanded || height ? undefined : FOLDED_HEIGHT)
    return EditorView.theme({
      '&': { fontSize: `${fontSize}px`, height: height ?? 'auto', maxHeight: limit ?? 'none' },
      '.cm-scroller': { overflow: 'auto' },
      // Fills the height of the editor, so that a click below the last line places the cursor.
      '.cm-content, .cm-gutter': { minHeight: minHeight ?? (height ? '100%' : 'auto') },
    })
  }, [expanded, fontSize, height, maxHeight, minHeight])

  // Memoized, because CodeMirror resets the editor and scrolls to the top when it gets new phrases, even equal ones.
  const texts = useMemo(() => phrases(t), [t])
  const extensions = useMemo(
    (): Extension => [
      // Before the framework's own keys, so that saving wins.
      saving,
      texts,
      options.keymap !== false ? editorKeys : [],
      canEdit ? editing : [],
      options.lineNumbers !== false ? numbers : [],
      always,
      theme && typeof theme !== 'string' ? theme : [],
      wrapped ? EditorView.lineWrapping : [],
      placeholder ? placeholderText(placeholder) : [],
      EditorState.readOnly.of(!canEdit),
      EditorView.editable.of(editable),
      EditorView.contentAttributes.of({
        'aria-label': label ?? language,
        // Read-only text can be focused too, to be scrolled and copied by keyboard.
        tabindex: '0',
      }),
      sizing,
      followIndentation(language),
      followDirection(language),
      languageExtensions,
      leaving,
      growing,
    ],
    [
      canEdit,
      editable,
      growing,
      label,
      language,
      languageExtensions,
      leaving,
      options.keymap,
      options.lineNumbers,
      placeholder,
      saving,
      sizing,
      texts,
      theme,
      wrapped,
    ],
  )

  /** State of the editor while it is hidden: text, undo history, selection and scroll position. */
  const kept = useRef<{ state: EditorState; place: StateEffect<unknown> } | null>(null)
  const first = useRef({ value, extensions, autoFocus })
  useLayoutEffect(() => {
    const { current: start } = first
    const state =
      kept.current?.state ??
      EditorState.create({ doc: toLineFeeds(start.value), extensions: start.extensions }).update({
        effects: setLineEnds.of(readLineEnds(start.value)),
      }).state
    const editor = new EditorView({
      parent: host.current!,
      state,
      scrollTo: kept.current?.place,
      dispatchTransactions(transactions, self) {
        self.update(transactions)
        const isTyped = transactions.some((one) => one.docChanged && !one.annotation(byCaller))
        if (!isTyped || !latest.current.onChange) return
        known.current = readText(self.state)
        latest.current.onChange(known.current)
      },
    })
    view.current = editor
    if (start.autoFocus && !kept.current) editor.focus()
    return () => {
      kept.current = { state: editor.state, place: editor.scrollSnapshot() }
      editor.destroy()
      view.current = null
    }
  }, [latest])

  useLayoutEffect(() => {
    view.current?.dispatch({ effects: StateEffect.reconfigure.of(extensions) })
  }, [extensions])

  /**
   * The `value` last applied. The effect runs again when a hidden editor is shown, and must not overwrite what was
   * typed.
   */
  const followed = useRef({ value, loads })
  useEffect(() => {
    const { current: last } = followed
    if (!view.current || (value === last.value && loads === last.loads)) return
    followed.current = { value, loads }
    if (value === known.current) return
    known.current = value
    view.current.dispatch({
      annotations: [byCaller.of(true), Transaction.addToHistory.of(false)],
      changes: prepareCodeChanges(view.current.state.doc.toString(), value),
      effects: setLineEnds.of(readLineEnds(value)),
    })
  }, [value, loads])

  const scrollToLine = useScrollToLine(view)
  useImperativeHandle(
    ref,
    () => ({
      scrollToLine,
      getPlace: () => (view.current ? readPlace(view.current) : undefined),
      goTo: ({ line, top }) => {
        if (!view.current) return
        const { doc } = view.current.state
        const { from, to } = doc.line(Math.max(1, Math.min(line, doc.lines)))
        view.current.dispatch({
          selection: { anchor: to },
          effects: EditorView.scrollIntoView(from, { y: 'start', yMargin: top }),
        })
      },
      focus: () => view.current?.focus(),
      openSearch: () => view.current && openSearchPanel(view.current),
    }),
    [scrollToLine],
  )

  return (
    <div
      ref={host}
      data-ui="ui.code-editor"
      className={cn('min-w-0 overflow-hidden text-left', typeof theme === 'string' && theme, className)}
      style={{ height, ...style }}
    />
  )
}

import { type RefObject, useCallback, useEffect, useImperativeHandle, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, CodeEditor, type CodeEditorHandle, type TextPlace } from '@renderer/components/kit'
import { RichEditor, type RichEditorHandle, useSearchKey } from '@renderer/components/rich-editor'
import { type FileEditSession, useFileEditState, useLoadedText } from '@renderer/hooks/fileEdit'
import { loggerService } from '@renderer/services/LoggerService'

import { type LocatedLine, useNotesActions, useNotesPage } from '../useNotesPage'
import { useNotesSettings } from '../useNotesSettings'
import { pathOf } from '../useOpenNote'
import { useLettersAnywhere } from './useLettersAnywhere'

const logger = loggerService.withContext('NotesPage')

/** How the note is shown; "read" can't be changed. */
export type NoteMode = 'rich' | 'source' | 'read'

/** Where the person was before. */
export interface NotePlace extends TextPlace {
  /** The text has the keyboard. */
  hasKeyboard: boolean
}

export interface NoteEditorHandle {
  getPlace: () => TextPlace | undefined
  focus: () => void
}

interface ViewProps {
  ref: RefObject<NoteEditorHandle | null>
  session: FileEditSession
  place: NotePlace | undefined
}

/** Reading and writing share one editor, so that undo and place stay. */
export const NoteEditor = ({ mode, ...props }: ViewProps & { mode: NoteMode }) =>
  mode === 'source' ? <SourceView {...props} /> : <TextView {...props} editable={mode === 'rich'} />

/** Goes on there once, and not whenever the page is shown again. */
function useGoOn(place: NotePlace | undefined) {
  const reached = useRef<NotePlace>(undefined)
  return useCallback(
    (editor: Pick<CodeEditorHandle | RichEditorHandle, 'goTo' | 'focus'>) => {
      if (!place || reached.current === place) return
      reached.current = place
      void editor.goTo(place)
      if (place.hasKeyboard) editor.focus()
    },
    [place],
  )
}

function TextView({ ref, session, place, editable }: ViewProps & { editable: boolean }) {
  const { t } = useTranslation()
  const { settings } = useNotesSettings()
  const { openLinkedNote, focusAwaitedText } = useNotesActions()
  useEffect(() => void focusAwaitedText(), [focusAwaitedText])
  const notePath = useFileEditState(session, () => pathOf(session))
  const loaded = useLoadedText(session)
  const editor = useRef<RichEditorHandle>(null)
  useImperativeHandle(
    ref,
    () => ({ getPlace: () => editor.current?.getPlace(), focus: () => editor.current?.writeInSight() }),
    [],
  )
  useLettersAnywhere(() => editable && editor.current?.writeInSight())
  const goOn = useGoOn(place)
  useEffect(() => goOn(editor.current!), [goOn])
  const shown = useRef(loaded)
  useEffect(() => {
    if (shown.current !== loaded) editor.current?.setText(loaded.text)
    shown.current = loaded
  }, [loaded])
  useLocatedLine(session, ({ lineNumber, lineContent }) =>
    editor.current?.scrollToLine(lineNumber, { highlight: true, lineContent }),
  )
  const openLink = useCallback(
    (href: string) => {
      if (/^(?:https?|mailto):/i.test(href)) void window.api.openExternal(href)
      else openLinkedNote(pathOf(session), href)
    },
    [openLinkedNote, session],
  )
  return (
    <div className="min-h-0 flex-1">
      <RichEditor
        ref={editor}
        initialText={loaded.text}
        notePath={notePath}
        placeholder={t('notes.placeholder')}
        editable={editable}
        onChange={session.setDraft}
        onOpenLink={openLink}
        isFullWidth={settings.isFullWidth}
        fontFamily={settings.fontFamily}
        fontSize={settings.fontSize}
        isOutlineShown={settings.showTableOfContents}
      />
    </div>
  )
}

/** Where the formatted text stands, so that nothing jumps between the two. */
const COLUMN = '[&_.cm-content]:px-[calc((100%-max(60%,min(100%,42rem)))/2+2.5rem)]!'

function SourceView({ ref, session, place }: ViewProps) {
  const { t } = useTranslation()
  const { settings } = useNotesSettings()
  const { text, loads } = useLoadedText(session)
  const editor = useRef<CodeEditorHandle>(null)
  useImperativeHandle(
    ref,
    () => ({ getPlace: () => editor.current?.getPlace(), focus: () => editor.current?.focus() }),
    [],
  )
  const goOn = useGoOn(place)
  const { focusAwaitedText } = useNotesActions()
  /** Its program may come later than the page. */
  const attach = useCallback(
    (handle: CodeEditorHandle | null) => {
      editor.current = handle
      if (!handle) return
      focusAwaitedText()
      goOn(handle)
    },
    [focusAwaitedText, goOn],
  )
  useLocatedLine(session, ({ lineNumber }) => editor.current?.scrollToLine(lineNumber, { highlight: true }))
  useSearchKey(() => editor.current?.openSearch())
  useLettersAnywhere(() => editor.current?.focus())
  return (
    <CodeEditor
      ref={attach}
      value={text}
      loads={loads}
      language="markdown"
      aria-label={t('notes.text')}
      fontSize={settings.fontSize}
      height="100%"
      options={{ lineNumbers: false }}
      className={cn(
        'min-h-0 flex-1 [&_.cm-content]:pt-6!',
        settings.isFullWidth ? '[&_.cm-content]:px-10!' : COLUMN,
      )}
      onChange={session.setDraft}
      onSave={() => void session.save()}
      onBlur={() => void session.save()}
    />
  )
}

const shownLines = new WeakSet<LocatedLine>()

/** Shows the line that was searched for, once the note is there. */
function useLocatedLine(session: FileEditSession, show: (line: LocatedLine) => void): void {
  const { located } = useNotesPage()
  useEffect(() => {
    if (!located || shownLines.has(located) || located.noteId !== pathOf(session)) return
    shownLines.add(located)
    try {
      show(located)
    } catch (error) {
      logger.warn('Failed to scroll to line:', { error })
    }
  })
}

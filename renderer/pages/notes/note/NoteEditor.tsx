import { useCallback, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, CodeEditor, type CodeEditorHandle } from '@renderer/components/kit'
import { RichEditor, type RichEditorHandle } from '@renderer/components/rich-editor'
import { type FileEditSession, useFileEditState, useLoadedText } from '@renderer/hooks/fileEdit'
import { loggerService } from '@renderer/services/LoggerService'

import { type LocatedLine, useNotesActions, useNotesPage } from '../useNotesPage'
import { useNotesSettings } from '../useNotesSettings'
import { pathOf } from '../useOpenNote'

const logger = loggerService.withContext('NotesPage')

/** How the note is shown; "read" can't be changed. */
export type NoteMode = 'rich' | 'source' | 'read'

interface NoteEditorProps {
  mode: NoteMode
  session: FileEditSession
}

/** Reading and writing share one editor, so that undo and place stay. */
export const NoteEditor = ({ mode, session }: NoteEditorProps) =>
  mode === 'source' ? (
    <SourceView session={session} />
  ) : (
    <TextView session={session} editable={mode === 'rich'} />
  )

function TextView({ session, editable }: { session: FileEditSession; editable: boolean }) {
  const { t } = useTranslation()
  const { settings } = useNotesSettings()
  const { openLinkedNote, focusAwaitedText } = useNotesActions()
  useEffect(() => void focusAwaitedText(), [focusAwaitedText])
  const notePath = useFileEditState(session, () => pathOf(session))
  const loaded = useLoadedText(session)
  const editor = useRef<RichEditorHandle>(null)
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

function SourceView({ session }: { session: FileEditSession }) {
  const { t } = useTranslation()
  const { settings } = useNotesSettings()
  const { text } = useLoadedText(session)
  const editor = useRef<CodeEditorHandle>(null)
  const { focusAwaitedText } = useNotesActions()
  /** Its program may come later than the page. */
  const attach = useCallback(
    (handle: CodeEditorHandle | null) => {
      editor.current = handle
      if (handle) focusAwaitedText()
    },
    [focusAwaitedText],
  )
  useLocatedLine(session, ({ lineNumber }) => editor.current?.scrollToLine(lineNumber, { highlight: true }))
  return (
    <CodeEditor
      ref={attach}
      value={text}
      language="markdown"
      aria-label={t('notes.text')}
      fontSize={settings.fontSize}
      height="100%"
      options={{ lineNumbers: false }}
      className={cn('mx-auto min-h-0 w-full flex-1', !settings.isFullWidth && 'max-w-176')}
      onChange={session.setDraft}
      onSave={() => void session.save()}
      onBlur={() => void session.save()}
    />
  )
}

/** Shows the line that was searched for, once the note is there. */
function useLocatedLine(session: FileEditSession, show: (line: LocatedLine) => void): void {
  const { located } = useNotesPage()
  const shown = useRef<LocatedLine>(undefined)
  useEffect(() => {
    if (!located || shown.current === located || located.noteId !== pathOf(session)) return
    shown.current = located
    try {
      show(located)
    } catch (error) {
      logger.warn('Failed to scroll to line:', { error })
    }
  })
}

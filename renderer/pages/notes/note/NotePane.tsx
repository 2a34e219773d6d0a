import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { FilePreview } from '@renderer/components/file-preview'
import { Alert, Button } from '@renderer/components/kit'
import {
  type FileEditSession,
  storeAtTheEnd,
  storeLast,
  UnsupportedFileTextError,
  useFileEditState,
  useLoadedText,
  useOpenFileEdit,
  useStorageTrouble,
} from '@renderer/hooks/fileEdit'
import { ConflictChoices } from '@renderer/components/file-preview/text/ConflictChoices'
import { useLatest } from '@renderer/hooks/useLatest'
import { findPlace, keepPlace, keepPlaceAtTheEnd } from '@renderer/services/lastPlaces'
import { toError } from '@shared/utils/errorMessage'

import { findNode } from '../noteNodes'
import { useNotesPage } from '../useNotesPage'
import { useNotesSettings } from '../useNotesSettings'
import { pathOf } from '../useOpenNote'
import { NoteEditor, type NoteEditorHandle, type NoteMode, type NotePlace } from './NoteEditor'
import { NoteHeader } from './NoteHeader'
import { NotesEditorLoading } from './NotesEditorLoading'

/** The window would stand still until all of it is laid out; as source, only what is seen is. */
const LONG_TEXT = 300_000

/** The open note. Its text belongs to the session, which follows the file wherever it goes. */
export function NotePane({ session }: { session: FileEditSession }) {
  const { t } = useTranslation()
  const { nodes } = useNotesPage()
  const { settings } = useNotesSettings()
  useOpenFileEdit(session)
  const isRead = useFileEditState(session, ({ draft }) => draft !== undefined)
  const readError = useFileEditState(session, (state) => state.readError)
  // Only a new note has its text before it is read, and is there to be written.
  const [isNew] = useState(() => session.getState().draft === '')
  const length = useLoadedText(session).text.length
  const [mode, setMode] = useState<NoteMode>()
  if (isRead && !mode) {
    if (length > LONG_TEXT) setMode('source')
    else setMode(settings.defaultViewMode === 'read' && !isNew ? 'read' : settings.defaultEditMode)
  }
  useEffect(storeAtTheEnd, [])

  const path = useFileEditState(session, () => pathOf(session))
  const updatedAt = findNode(nodes, path)?.updatedAt
  useEffect(() => {
    if (updatedAt) void session.refresh(Date.parse(updatedAt))
  }, [updatedAt, session])

  const editor = useRef<NoteEditorHandle>(null)
  const [place, setPlace] = useState(() => findPlace<NotePlace>(`note.${pathOf(session)}`))
  useLayoutEffect(
    () =>
      keepPlaceAtTheEnd(() => {
        const last = editor.current?.getPlace()
        if (last) keepPlace(`note.${pathOf(session)}`, { ...last, hasKeyboard: false })
      }),
    [session],
  )
  const changeMode = (next: NoteMode, hasKeyboard: boolean) => {
    const last = editor.current?.getPlace()
    const isSameEditor = (next === 'source') === (mode === 'source')
    if (last && !isSameEditor) setPlace({ ...last, hasKeyboard })
    session.take() // The editor that shows the text now goes away.
    flushSync(() => setMode(next))
    // What was only to be read can be written in from here on.
    if (isSameEditor && hasKeyboard && next === 'rich') editor.current?.focus()
  }
  return (
    <>
      <NoteHeader session={session} mode={readError ? undefined : mode} onModeChange={changeMode} />
      <StorageNotice session={session} isGone={useIsGone(path)} onAnswered={() => editor.current?.focus()} />
      {readError instanceof UnsupportedFileTextError ? (
        <>
          <div className="px-5 pb-2">
            <Alert message={t(`notes.unreadable.${readError.reason}`)} showIcon />
          </div>
          <div className="min-h-0 flex-1">
            <FilePreview filePath={path} refreshKey={updatedAt ? Date.parse(updatedAt) : 0} />
          </div>
        </>
      ) : readError ? (
        <ReadFailure error={toError(readError)} onRetry={session.reload} />
      ) : !isRead || !mode ? (
        <NotesEditorLoading label={t('common.loading')} />
      ) : (
        <NoteEditor ref={editor} mode={mode} session={session} place={place} />
      )}
    </>
  )
}

/** Programs that write a file anew take it away for a moment. */
const GONE_AFTER_MS = 1500

/** Whether another program has taken the file from its place. */
function useIsGone(path: string): boolean {
  const { nodes, isLoading } = useNotesPage()
  const isFound = findNode(nodes, path) !== undefined
  const isThere = isLoading || isFound
  /** A new note may take its time. */
  const [wasFound, setWasFound] = useState(isFound)
  if (isFound && !wasFound) setWasFound(true)
  const [missedPath, setMissedPath] = useState<string>()
  useEffect(() => {
    if (isThere) return undefined
    const timer = setTimeout(() => setMissedPath(path), GONE_AFTER_MS)
    return () => {
      clearTimeout(timer)
      setMissedPath(undefined)
    }
  }, [isThere, path])
  return wasFound && !isThere && missedPath === path
}

const TROUBLES = { conflict: 'notes.conflict.title', refused: 'notes.not_stored' } as const

interface StorageNoticeProps {
  session: FileEditSession
  isGone: boolean
  onAnswered: () => void
}

/** Says when the text is not in its file, and lets the person choose. */
function StorageNotice({ session, isGone, onAnswered }: StorageNoticeProps) {
  const { t } = useTranslation()
  const trouble = useStorageTrouble(session)
  const latest = useLatest(onAnswered)
  /** The button that was pressed would take the keyboard along, and the next words would be lost. */
  const watch = useCallback(
    (notice: HTMLElement | null) => () => {
      if (notice?.contains(document.activeElement)) latest.current()
    },
    [latest],
  )
  if (!trouble && !isGone) return null
  return (
    <div ref={watch} className="px-5 pb-2">
      <Alert
        type="warning"
        message={t(trouble ? TROUBLES[trouble] : 'notes.file_gone')}
        action={
          trouble && (
            <span className="flex flex-wrap gap-2">
              <Button size="sm" variant="outline" onClick={() => void storeLast(session)}>
                {t(trouble === 'conflict' ? 'notes.conflict.keep_both' : 'notes.store_beside')}
              </Button>
              {trouble === 'conflict' && <ConflictChoices session={session} />}
            </span>
          )
        }
      />
    </div>
  )
}

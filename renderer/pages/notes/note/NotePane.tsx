import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { Alert, Button } from '@renderer/components/kit'
import {
  type FileEditSession,
  UnsupportedFileTextError,
  useFileEditState,
  useOpenFileEdit,
} from '@renderer/hooks/fileEdit'
import { toError } from '@shared/utils/errorMessage'

import { findNode } from '../noteNodes'
import { storeAtTheEnd, storeLast } from '../storeLast'
import { pathOf, useNotesPage } from '../useNotesPage'
import { useNotesSettings } from '../useNotesSettings'
import { NoteEditor, type NoteMode } from './NoteEditor'
import { NoteHeader } from './NoteHeader'
import { NotesEditorLoading } from './NotesEditorLoading'

/** The open note. Its text belongs to the session, which follows the file wherever it goes. */
export function NotePane({ session }: { session: FileEditSession }) {
  const { t } = useTranslation()
  const { nodes } = useNotesPage()
  const { settings } = useNotesSettings()
  useOpenFileEdit(session)
  const isRead = useFileEditState(session, ({ draft }) => draft !== undefined)
  const readError = useFileEditState(session, (state) => state.readError)
  const [mode, setMode] = useState<NoteMode>(
    settings.defaultViewMode === 'read' ? 'read' : settings.defaultEditMode,
  )
  useEffect(storeAtTheEnd, [])

  const path = useFileEditState(session, () => pathOf(session))
  const updatedAt = findNode(nodes, path)?.updatedAt
  useEffect(() => {
    if (updatedAt) void session.refresh(Date.parse(updatedAt))
  }, [updatedAt, session])

  const changeMode = (next: NoteMode) => {
    session.take() // The editor that shows the text now goes away.
    setMode(next)
  }
  return (
    <>
      <NoteHeader session={session} mode={mode} onModeChange={changeMode} />
      <StorageNotice session={session} />
      {readError ? (
        <ReadFailure
          error={
            readError instanceof UnsupportedFileTextError
              ? new Error(t(`notes.unreadable.${readError.reason}`))
              : toError(readError)
          }
          onRetry={session.reload}
        />
      ) : !isRead ? (
        <NotesEditorLoading label={t('common.loading')} />
      ) : (
        <NoteEditor mode={mode} session={session} />
      )}
    </>
  )
}

/** Says when the text is not in its file, and lets the person choose. */
function StorageNotice({ session }: { session: FileEditSession }) {
  const { t } = useTranslation()
  const conflict = useFileEditState(session, (state) => state.conflict)
  const isRefused = useFileEditState(
    session,
    ({ lastWriteError, isDirty }) => Boolean(lastWriteError) && isDirty,
  )
  if (!conflict && !isRefused) return null
  return (
    <Alert
      type="warning"
      className="mx-5 mb-2"
      message={t(conflict ? 'notes.conflict.title' : 'notes.not_stored')}
      action={
        <span className="flex flex-wrap gap-2">
          <Button size="sm" variant="outline" onClick={() => void storeLast(session)}>
            {t(conflict ? 'notes.conflict.keep_both' : 'notes.store_beside')}
          </Button>
          {conflict && (
            <>
              <Button size="sm" variant="outline" onClick={() => void session.overwrite()}>
                {t('notes.conflict.keep_mine')}
              </Button>
              <Button size="sm" variant="outline" onClick={() => void session.reload()}>
                {t('notes.conflict.take_other')}
              </Button>
            </>
          )}
        </span>
      }
    />
  )
}

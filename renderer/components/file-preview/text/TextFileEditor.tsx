import { type AbsoluteFilePath, createFilePathHandle } from '@shared/data/file'
import { useEffect, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { Alert, CodeEditor, getLanguageByFilePath } from '@renderer/components/kit'
import {
  type FileEditSession,
  getFileEditSession,
  storeAtTheEnd,
  UnsupportedFileTextError,
  useFileEditState,
  useLoadedText,
  useOpenFileEdit,
  useStorageTrouble,
} from '@renderer/hooks/fileEdit'
import { toError } from '@shared/utils/errorMessage'

import { FilePreviewLayout, PreviewLoading } from '../layout'
import { getFilePreviewFileName } from '../paths'
import { ConflictChoices } from './ConflictChoices'

interface TextFileEditorProps {
  filePath: AbsoluteFilePath
  /** When the file was changed last, by whomever. */
  changedAt: number
}

/** A text file that is changed in its place, and stored while somebody writes. */
export function TextFileEditor({ filePath, changedAt }: TextFileEditorProps) {
  const { t } = useTranslation()
  const session = useMemo(
    () => getFileEditSession(createFilePathHandle(filePath), { acceptsMixedLineEnds: true }),
    [filePath],
  )
  useOpenFileEdit(session)
  useEffect(() => {
    if (changedAt) void session.refresh(changedAt)
  }, [session, changedAt])
  useEffect(storeAtTheEnd, [])
  const isRead = useFileEditState(session, ({ draft }) => draft !== undefined)
  const readError = useFileEditState(session, (state) => state.readError)
  if (readError) {
    const error =
      readError instanceof UnsupportedFileTextError
        ? new Error(t(`file_preview.edit.unreadable.${readError.reason}`))
        : toError(readError)
    return <ReadFailure error={error} onRetry={session.reload} />
  }
  return (
    <FilePreviewLayout.Frame>
      <StorageNotice session={session} />
      <FilePreviewLayout.Content className="overflow-hidden [scrollbar-gutter:auto]">
        {isRead ? (
          <Text session={session} name={getFilePreviewFileName(filePath)} />
        ) : (
          <PreviewLoading name="ui.text-preview-loading.status" />
        )}
      </FilePreviewLayout.Content>
    </FilePreviewLayout.Frame>
  )
}

function Text({ session, name }: { session: FileEditSession; name: string }) {
  const { text, loads } = useLoadedText(session)
  return (
    <CodeEditor
      value={text}
      loads={loads}
      language={getLanguageByFilePath(name)}
      aria-label={name}
      autoFocus
      wrapped
      height="100%"
      options={{ lineNumbers: true, keymap: true }}
      onChange={session.setDraft}
      onSave={() => void session.save()}
      onBlur={() => void session.save()}
    />
  )
}

function StorageNotice({ session }: { session: FileEditSession }) {
  const { t } = useTranslation()
  const trouble = useStorageTrouble(session)
  if (!trouble) return null
  return (
    <Alert
      type="warning"
      className="m-2"
      message={t(trouble === 'conflict' ? 'file_preview.edit.conflict' : 'file_preview.edit.not_stored')}
      action={
        trouble === 'conflict' && (
          <span className="flex flex-wrap gap-2">
            <ConflictChoices session={session} />
          </span>
        )
      }
    />
  )
}

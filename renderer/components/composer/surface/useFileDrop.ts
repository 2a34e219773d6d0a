import { type AbsoluteFilePath, AbsoluteFilePathSchema, fileUrlToPath } from '@shared/data/file'
import { nameOfPath } from '@shared/utils/nameOfPath'
import { useEffect, useEffectEvent, useState } from 'react'

import { getFilesFromDropEvent } from '@renderer/services/files/droppedFiles'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { attachFiles } from '../attachments/attachFiles'
import type { ComposerToken } from '../document/composerToken'
import type { ComposerEditor } from '../editor/ComposerEditor'

/** Whatever is dropped anywhere on the page belongs to the message, unless something else takes it. True while it is held. */
export function useFileDrop(editor: ComposerEditor, supportedExts: readonly string[]): boolean {
  const [isDragging, setIsDragging] = useState(false)
  const drop = useEffectEvent((event: DragEvent) => {
    setIsDragging(false)
    if (!isForComposer(event)) return
    event.preventDefault()
    editor.focus()
    takeDrop(editor, event, supportedExts).catch((error: unknown) => {
      tellFailure(error, 'chat.input.file_error', 'handleDrop:')
    })
  })
  useEffect(() => {
    const ending = new AbortController()
    const { signal } = ending
    const onDragOver = (event: DragEvent) => {
      if (!isForComposer(event)) return
      event.preventDefault()
      setIsDragging(true)
    }
    const onDragLeave = ({ relatedTarget }: DragEvent) => {
      if (!relatedTarget) setIsDragging(false)
    }
    // The window refuses what nobody has taken before.
    document.addEventListener('dragover', onDragOver, { signal })
    document.addEventListener('dragleave', onDragLeave, { signal })
    document.addEventListener('drop', (event) => drop(event), { signal })
    return () => ending.abort()
  }, [])
  return isDragging
}

const isForComposer = ({ defaultPrevented, dataTransfer }: DragEvent): boolean =>
  !defaultPrevented && ['Files', 'codefiles'].some((type) => dataTransfer?.types.includes(type))

/** The event forgets what it holds as soon as it is over, so everything is read before anything is waited for. */
async function takeDrop(
  editor: ComposerEditor,
  event: DragEvent,
  supportedExts: readonly string[],
): Promise<void> {
  const items = [...(event.dataTransfer?.items ?? [])].filter(({ kind }) => kind === 'file')
  const dropped = items.map((item) => ({
    file: item.getAsFile(),
    isFolder: item.webkitGetAsEntry()?.isDirectory ?? false,
  }))
  if (dropped.length === 0) return attachFiles(editor, await getFilesFromDropEvent(event), supportedExts)
  const files = dropped.flatMap(({ file, isFolder }) => (file && !isFolder ? file : []))
  const folders = dropped.flatMap(({ file, isFolder }) => (file && isFolder ? file : []))
  attachFiles(editor, files, supportedExts)
  const paths = await Promise.all(folders.map((folder) => window.api.file.getPathForFile(folder)))
  editor.insertTokens(paths.filter(Boolean).map(toFolderToken))
}

/** Some programs drop the path of a file as text. */
export async function takeDroppedText(
  editor: ComposerEditor,
  text: string,
  supportedExts: readonly string[],
): Promise<void> {
  const path = getSingleDroppedPathFromText(text)
  const found = path && (await ipcApi.request('file.get_metadata', { kind: 'path', path }))
  const file = found && found.kind === 'file' ? await window.api.file.get(path) : undefined
  if (file) attachFiles(editor, [file], supportedExts)
  else if (found && found.kind === 'directory') editor.insertTokens([toFolderToken(path)])
  else editor.insertText(text)
}

function getSingleDroppedPathFromText(text: string): AbsoluteFilePath | undefined {
  const lines = text
    .split(/\r\n?|\n/)
    .map((line) => line.trim().replace(/^(["'])(.*)\1$/, '$2'))
    .filter(Boolean)
  const [line] = lines
  if (!line || lines.length > 1) return undefined
  return AbsoluteFilePathSchema.safeParse(/^file:\/\//i.test(line) ? fileUrlToPath(line) : line).data
}

const toFolderToken = (path: string): ComposerToken => ({
  id: `folder:${path}`,
  kind: 'folder',
  label: nameOfPath(path),
  promptText: path,
})

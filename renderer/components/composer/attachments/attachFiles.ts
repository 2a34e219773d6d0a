import { FILE_TYPE, type FileMetadata, getFileTypeByExt, splitFileName, textExts } from '@shared/data/file'

import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { listNames } from '@renderer/services/files/listNames'
import { tellSkipped } from '@renderer/services/files/tellSkipped'
import { loggerService } from '@renderer/services/LoggerService'

import { noteDraftFile } from '../drafts'
import type { ComposerEditor } from '../editor/ComposerEditor'
import { chatComposerTokenId, createComposerFileTokenSourceId } from '../tokenPolicy'
import {
  type AttachmentPreview,
  type ComposerAttachment,
  toComposerAttachment,
  toFileToken,
} from './attachment'

const logger = loggerService.withContext('ComposerAttachments')

type Readying = Promise<ComposerAttachment | undefined>

/**
 * Puts files into the text at once, and makes them ready to be sent while the user writes on. Those that nobody could read
 * are refused with a word.
 */
export function attachFiles(
  editor: ComposerEditor,
  files: readonly (File | FileMetadata)[],
  supportedExts: readonly string[],
): void {
  const isSupported = ({ name }: { name: string }) => mayBeSupported(extensionOf(name), supportedExts)
  const supported = files.filter(isSupported)
  tellSkipped(files.filter((file) => !isSupported(file)).map(({ name }) => name))
  const unreadable: string[] = []
  const located = supported.map((file) => {
    const preview = file instanceof File ? previewOf(file) : { ...toComposerAttachment(file) }
    return [preview, locate(file, preview, supportedExts, unreadable)] as const
  })
  void attach(editor, located).then(() => tellSkipped(unreadable))
}

/** A text that is too long to read in a composer becomes a file. */
export function attachText(editor: ComposerEditor, text: string): void {
  const content = new Blob([text])
  const preview: AttachmentPreview = {
    fileTokenSourceId: createComposerFileTokenSourceId(),
    name: 'pasted_text.txt',
    origin_name: i18n.t('chat.input.pasted_text_file_name'),
    ext: '.txt',
    size: content.size,
    type: FILE_TYPE.TEXT,
    composerFileKind: 'pasted-text',
  }
  void attach(editor, [[preview, keep(preview, content)]])
}

/** Ends when all are ready. What went wrong is told once: a whole folder may have been on a drive that is gone. */
async function attach(
  editor: ComposerEditor,
  files: readonly (readonly [AttachmentPreview, Readying])[],
): Promise<void> {
  editor.insertTokens(files.map(([preview]) => toFileToken(preview)))
  const failed: string[] = []
  await Promise.all(
    files.map(([preview, ready]) => {
      const settled = ready
        .catch((error: unknown) => {
          logger.error('A file could not be attached', error as Error)
          failed.push(preview.name)
          return undefined
        })
        .then((attachment) => attachment && { payload: attachment })
      editor.settleToken(chatComposerTokenId.file(preview), settled)
      return settled
    }),
  )
  if (failed.length > 0)
    void toast.error({ title: i18n.t('chat.input.file_error'), description: listNames(failed) })
}

function previewOf(file: File): AttachmentPreview {
  const ext = extensionOf(file.name)
  const { name, size } = file
  const fileTokenSourceId = createComposerFileTokenSourceId()
  return { fileTokenSourceId, name, origin_name: name, ext, size, type: getFileTypeByExt(ext) }
}

async function locate(
  file: File | FileMetadata,
  preview: AttachmentPreview,
  supportedExts: readonly string[],
  unreadable: string[],
): Readying {
  const path = file instanceof File ? await window.api.file.getPathForFile(file) : file.path
  if (!path) return keep(preview, file as File)
  const metadata = await window.api.file.get(path)
  if (!metadata) throw new Error(`No file at ${path}`)
  // Its name says nothing, so its content decides.
  const isReadable = supportedExts.includes(preview.ext) || metadata.type === FILE_TYPE.TEXT
  if (!isReadable) unreadable.push(preview.name)
  return isReadable ? toComposerAttachment({ ...preview, ...metadata }) : undefined
}

/** What has no place on the disk gets one, until the message is sent. */
async function keep(preview: AttachmentPreview, content: Blob): Readying {
  const { name, ext } = splitFileName(preview.name)
  const entry = await window.api.file.createInternalEntry({
    source: 'bytes',
    data: new Uint8Array(await content.arrayBuffer()),
    name,
    ext,
    cleanupPolicy: 'manual',
  })
  noteDraftFile(entry.id)
  const path = await window.api.file.getPhysicalPath({ id: entry.id })
  return toComposerAttachment({ ...preview, path })
}

const extensionOf = (name: string): string => (/\.[^./\\]+$/.exec(name)?.[0] ?? '').toLowerCase()

const mayBeSupported = (ext: string, supportedExts: readonly string[]): boolean =>
  supportedExts.includes(ext) ||
  (getFileTypeByExt(ext) === FILE_TYPE.OTHER && supportedExts.includes(textExts[0]!))

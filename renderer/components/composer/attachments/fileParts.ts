import { type AbsoluteFilePath, toFileUrl } from '@shared/data/file'
import type { FilePart } from '@shared/data/message'

import i18n from '@renderer/i18n'
import { ipcApi } from '@renderer/services/ipcApi'

import { isDraftFile } from '../drafts'
import { withComposerFilePartMeta } from '../messageParts'
import { findAccessibleBasePath, referToFiles } from './accessiblePaths'
import type { ComposerAttachment } from './attachment'

/**
 * The parts of a message that carry its attachments, in their order. Each file is copied into the file store, which
 * deletes the copy when no message names it any more; but for those below the accessible paths, which stay where they are.
 */
export async function buildFilePartsForAttachments(
  attachments: readonly ComposerAttachment[],
  accessiblePaths: readonly string[] = [],
): Promise<FilePart[]> {
  // Nothing is copied when one of them can't be sent.
  const pathless = attachments.find(({ path }) => !path)
  if (pathless) throw new Error(`Cannot send attachment "${nameOf(pathless)}": it has no file path`)
  const inPlace = attachments.filter(
    // The folder of an agent may hold our own files; those of a draft go with it.
    ({ path }) => findAccessibleBasePath(path, accessiblePaths) !== null && !isDraftFile(path),
  )
  const referred = await referToFiles(inPlace)
  return Promise.all(
    attachments.map((attachment) => referred[inPlace.indexOf(attachment)] ?? buildFilePart(attachment)),
  )
}

async function buildFilePart(attachment: ComposerAttachment): Promise<FilePart> {
  const { path, id } = await copyIntoStore(attachment.path).catch(async (error: unknown) => {
    const isThere = await window.api.file.get(attachment.path)
    throw isThere ? error : new Error(i18n.t('chat.input.file_gone', { name: nameOf(attachment) }))
  })
  const metadata = await ipcApi.request('file.get_metadata', { kind: 'path', path })
  if (!metadata) throw new Error(`Failed to read metadata for freshly created file entry ${id}`)
  const part: FilePart = {
    type: 'file',
    mediaType: metadata.kind === 'file' ? metadata.mime : 'application/octet-stream',
    url: toFileUrl(path),
    filename: nameOf(attachment),
  }
  return withComposerFilePartMeta(part, attachment, id)
}

async function copyIntoStore(path: AbsoluteFilePath): Promise<{ id: string; path: AbsoluteFilePath }> {
  const { id } = await window.api.file.createInternalEntry({
    source: 'path',
    path,
    cleanupPolicy: 'delete_when_unreferenced',
  })
  return { id, path: await window.api.file.getPhysicalPath({ id }) }
}

const nameOf = ({ origin_name, name }: ComposerAttachment): string => origin_name || name

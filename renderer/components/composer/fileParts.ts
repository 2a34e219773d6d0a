import type { AbsoluteFilePath, PhysicalFileMetadata } from '@shared/data/file'
import type { FilePart } from '@shared/data/message'

import { ipcApi } from '@renderer/services/ipcApi'

import type { ComposerAttachment } from './attachments'
import { withComposerFilePartMeta } from './messageParts'

/**
 * The parts of a message that carry its attachments, in their order. Each file is copied into the file store, which
 * deletes the copy when no message names it any more.
 */
export async function buildFilePartsForAttachments(
  attachments: readonly ComposerAttachment[],
): Promise<FilePart[]> {
  // Nothing is copied when one of them can't be sent.
  const pathless = attachments.find(({ path }) => !path)
  if (pathless) throw new Error(`Cannot send attachment "${nameOf(pathless)}": it has no file path`)
  return Promise.all(attachments.map(buildFilePart))
}

async function buildFilePart(attachment: ComposerAttachment): Promise<FilePart> {
  const { path, id } = await copyIntoStore(attachment.path)
  const metadata = await fileStore.readMetadata(path)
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
  const { id } = await fileStore.bridge.createInternalEntry({
    source: 'path',
    path,
    cleanupPolicy: 'delete_when_unreferenced',
  })
  return { id, path: await fileStore.bridge.getPhysicalPath({ id }) }
}

const nameOf = ({ origin_name, name }: ComposerAttachment): string => origin_name || name

/** "C:\a b" is "file:///C:/a%20b", "\\server\share" is "file://server/share". */
function toFileUrl(path: string): string {
  const isUnixPath = path.startsWith('/')
  const segments = (isUnixPath ? path : path.replaceAll('\\', '/')).split('/')
  const encoded = segments
    .map((segment, index) =>
      index === 0 && /^[a-z]:$/i.test(segment) ? segment : encodeURIComponent(segment),
    )
    .join('/')
  return encoded.startsWith('//') ? `file:${encoded}` : `file://${isUnixPath ? '' : '/'}${encoded}`
}

interface FileBridge {
  createInternalEntry(source: {
    source: 'path'
    path: AbsoluteFilePath
    cleanupPolicy: 'delete_when_unreferenced'
  }): Promise<{ id: string }>
  getPhysicalPath(entry: { id: string }): Promise<AbsoluteFilePath>
}

/** As the file store is reached from a page; its routes are typed where they are served. */
const fileStore = {
  get bridge() {
    return (window.api as unknown as { file: FileBridge }).file
  },
  async readMetadata(path: AbsoluteFilePath) {
    const handle = { kind: 'path', path }
    return (await ipcApi.request(
      'file.get_metadata' as never,
      handle as never,
    )) as PhysicalFileMetadata | null
  },
}

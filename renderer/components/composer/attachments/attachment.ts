import { type AbsoluteFilePath, AbsoluteFilePathSchema, type FileMetadata } from '@shared/data/file'

import type { ComposerToken } from '../document/composerToken'
import { chatComposerTokenId, withComposerFileTokenSourceId } from '../tokenPolicy'

/** A file beside the text that is being written. */
export interface ComposerAttachment extends Pick<
  FileMetadata,
  'name' | 'origin_name' | 'ext' | 'size' | 'type'
> {
  /** Ties it to its chip in the text. */
  fileTokenSourceId: string
  path: AbsoluteFilePath
  /** A long text that was pasted, and lies in a file now. */
  composerFileKind?: 'pasted-text'
}

/** What a composer shows of a file before it is known where it lies. */
export type AttachmentPreview = Omit<ComposerAttachment, 'path'> & { path?: string }

export const toFileToken = (attachment: AttachmentPreview): ComposerToken => ({
  id: chatComposerTokenId.file(attachment),
  kind: 'file',
  label: attachment.origin_name || attachment.name,
  payload: attachment,
})

type FileToAttach = Omit<ComposerAttachment, 'fileTokenSourceId' | 'path'> & {
  path: string
  fileTokenSourceId?: string
}

/** Throws when the path isn't absolute. */
export function toComposerAttachment(file: FileToAttach): ComposerAttachment {
  const { name, origin_name, ext, size, type, composerFileKind } = file
  return {
    fileTokenSourceId: withComposerFileTokenSourceId(file).fileTokenSourceId,
    path: AbsoluteFilePathSchema.parse(file.path),
    name,
    origin_name,
    ext,
    size,
    type,
    ...(composerFileKind && { composerFileKind }),
  }
}

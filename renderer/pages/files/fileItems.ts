import {
  type AbsoluteFilePath,
  type FileEntry,
  type FileType,
  getFileTypeByExt,
  type PhysicalFileMetadata,
} from '@shared/data/file'
import type { DanglingState } from '@shared/ipc/file'

import { toSafeFileUrl } from '@renderer/components/file-preview'

/** What only the main process knows of files, by the ids of their entries. */
export interface FileFacts {
  metadata: Readonly<Record<string, PhysicalFileMetadata | null>>
  /** Of pictures alone. */
  physicalPaths: Readonly<Record<string, AbsoluteFilePath | null>>
  danglingStates: Readonly<Record<string, DanglingState>>
}

/** A file as the page shows it. */
export interface FileItem {
  id: string
  name: string
  format: string
  type: FileType
  /** In bytes; NaN when nobody knows it. */
  size: number
  updatedAt: string | number
  trashed: boolean
  origin: FileEntry['origin']
  /** A linked file that is no longer where it was. */
  isMissing: boolean
  /** Of pictures alone. */
  previewUrl?: string
}

const displayNameOf = ({ name, ext }: Pick<FileEntry, 'name' | 'ext'>): string =>
  ext ? `${name}.${ext}` : name

export function toFileItem(entry: FileEntry, facts: FileFacts): FileItem {
  const { id, origin } = entry
  const metadata = facts.metadata[id]
  const physicalPath = facts.physicalPaths[id]
  const format = entry.ext ?? ''
  const type = getFileTypeByExt(format)
  return {
    id,
    name: displayNameOf(entry),
    format,
    type,
    size: (entry.origin === 'internal' ? entry.size : metadata?.size) ?? Number.NaN,
    // The list is sorted by this one; only a linked file changes without us.
    updatedAt: (origin === 'external' && metadata?.modifiedAt) || entry.updatedAt,
    trashed: entry.origin === 'internal' && entry.deletedAt !== undefined,
    origin,
    // The state may be an older one; there is nothing to tell of a file that is gone.
    isMissing: origin === 'external' && (facts.danglingStates[id] === 'missing' || metadata === null),
    ...(type === 'image' && physicalPath && { previewUrl: toSafeFileUrl(physicalPath) }),
  }
}

const FORMAT_LABELS: Readonly<Record<string, string>> = {
  py: 'Python',
  ts: 'TypeScript',
  yml: 'YAML',
  md: 'Markdown',
  xls: 'Excel',
  xlsx: 'Excel',
  pptx: 'PPT',
}

export const getFormatLabel = (format: string | null | undefined): string =>
  format ? (FORMAT_LABELS[format] ?? format.toUpperCase()) : '—'

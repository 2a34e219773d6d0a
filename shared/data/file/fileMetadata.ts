import type { FileType } from './fileType'

/** A file as the older functions of `window.api.file` describe it; `id` is that of its file entry, if it has one. */
export interface FileMetadata {
  id: string
  path: string
  name: string
  /** Name for display. */
  origin_name: string
  /** Includes the dot. */
  ext: string
  size: number
  type: FileType
  created_at: string
  /** 2 where the same content was stored before. */
  count: number
}

import path from 'node:path'

import {
  audioExts,
  documentExts,
  FILE_TYPE,
  type FileType,
  imageExts,
  textExts,
  videoExts,
} from '@shared/data/file'

import { isTextByContent } from './textDecoding'

const byExtension = new Map<string, FileType>()

/** An extension in two lists belongs to the later one. */
export function initFileTypeMap(): void {
  const lists: [FileType, readonly string[]][] = [
    [FILE_TYPE.IMAGE, imageExts],
    [FILE_TYPE.VIDEO, videoExts],
    [FILE_TYPE.AUDIO, audioExts],
    [FILE_TYPE.TEXT, textExts],
    [FILE_TYPE.DOCUMENT, documentExts],
  ]
  for (const [type, extensions] of lists) {
    for (const extension of extensions) byExtension.set(extension, type)
  }
}

/** What kind of file it is: by its extension, or by a look inside when that says nothing. */
export async function getFileType(file: string): Promise<FileType> {
  if (byExtension.size === 0) initFileTypeMap()
  const extension = path.extname(file)
  const known = byExtension.get(extension) ?? byExtension.get(extension.toLowerCase())
  return known ?? ((await isTextByContent(file)) ? FILE_TYPE.TEXT : FILE_TYPE.OTHER)
}

import path from 'node:path'

import { FILE_TYPE, type FileType, getFileTypeByExt } from '@shared/data/file'

import { isTextByContent } from './textDecoding'

/** What kind of file it is: by its extension, or by a look inside when that says nothing. */
export async function getFileType(file: string): Promise<FileType> {
  const type = getFileTypeByExt(path.extname(file))
  return type === FILE_TYPE.OTHER && (await isTextByContent(file)) ? FILE_TYPE.TEXT : type
}

import path from 'node:path'

import { type FileHandle, type FileType, getFileTypeByExt } from '@shared/data/file'
import type { FileProcessorConfig } from '@shared/data/fileProcessing'
import type { FileProcessorFeature } from '@shared/data/preference'

import { application } from '../../core/application'
import { stat } from '../fileOperations'
import { mimeTypeOf } from '../../core/mimeTypes'

/** A file that is to be read, wherever it is kept. */
export interface FileInfo {
  path: string
  /** Without the extension. */
  name: string
  /** Without its dot. */
  ext: string | null
  size: number
  mime: string
  type: FileType
  createdAt: number
  modifiedAt: number
}

export async function resolveFileProcessingFileInfo(file: FileHandle): Promise<FileInfo> {
  if (file.kind === 'path') {
    const { name, ext } = path.parse(file.path)
    return describe(file.path, name, ext.slice(1) || null)
  }
  const files = application.get('FileManager')
  const { name, ext } = files.getById(file.entryId)
  return describe(files.getPhysicalPath(file.entryId), name, ext)
}

async function describe(target: string, name: string, ext: string | null): Promise<FileInfo> {
  const { isDirectory, size, createdAt, modifiedAt } = await stat(target)
  if (isDirectory) throw new Error('File processing does not support directories')
  const mime = ext ? mimeTypeOf(`file.${ext}`) : 'application/octet-stream'
  const times = { createdAt: createdAt || modifiedAt, modifiedAt }
  return { path: target, name, ext, size, mime, type: getFileTypeByExt(ext ?? ''), ...times }
}

/** As services want to hear it. */
export const fileNameOf = ({ name, ext }: FileInfo): string => (ext ? `${name}.${ext}` : name)

export function assertFileTypeSupported(
  { id, capabilities }: FileProcessorConfig,
  feature: FileProcessorFeature,
  { type }: FileInfo,
): void {
  const capability = capabilities.find((each) => each.feature === feature)
  if (!capability) throw new Error(`File processor ${id} does not support ${feature}`)
  if (!capability.inputs.includes(type)) {
    throw new Error(`File processor ${id} ${feature} does not support ${type} files`)
  }
}

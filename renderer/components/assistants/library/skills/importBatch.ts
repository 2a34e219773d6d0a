import { createFilePathHandle } from '@shared/data/file'
import type { Skill } from '@shared/data/skill'
import { nameOfPath } from '@shared/utils/nameOfPath'

import { ipcApi } from '@renderer/services/ipcApi'

import { uuid } from '../../../kit'

/** One archive or folder that is to become a skill. */
export interface ImportItem {
  id: string
  kind: 'zip' | 'directory' | 'other'
  path: string
  name: string
  status: 'pending' | 'installing' | 'success' | 'error'
  error?: string
  skillName?: string
}

export const createImportItem = (kind: ImportItem['kind'], path: string, name?: string): ImportItem => ({
  id: uuid(),
  kind,
  path,
  name: name || nameOfPath(path),
  status: 'pending',
})

/** What was dropped, in its order. What has no path is no file. */
export async function inspectDroppedFiles(files: readonly File[]): Promise<ImportItem[]> {
  const items: ImportItem[] = []
  for (const file of files) {
    const path = await window.api.file.getPathForFile(file)
    if (!path) continue
    const metadata = await ipcApi.request('file.get_metadata', createFilePathHandle(path))
    const isZip = /\.zip$/i.test(file.name)
    const kind = metadata?.kind === 'directory' ? 'directory' : isZip ? 'zip' : 'other'
    items.push(createImportItem(kind, path, file.name))
  }
  return items
}

export const installImportItem = ({ kind, path }: ImportItem): Promise<Skill> =>
  kind === 'zip'
    ? ipcApi.request('skill.install_from_zip', { zipFilePath: path })
    : ipcApi.request('skill.install_from_directory', { directoryPath: path })

import fs from 'node:fs/promises'
import path from 'node:path'

import type { KnowledgeItem } from '@shared/data/knowledge'

import { copy } from '../../core/atomicFiles/atomicStreams'
import { knowledgeItemService } from '../../data/knowledge/KnowledgeItemService'
import { refusePrivateFiles } from '../../files/pageAccess'
import { knowledgeLockManager } from '../jobs/knowledgeJobs'
import { getKnowledgeBaseFilePath } from './layout'

type FileItem = Extract<KnowledgeItem, { type: 'file' }>

/** Takes over what was written into the person's own file since it was added. Where that is gone, the copy stays. */
export async function copyChangedFile({ id, baseId, data }: FileItem): Promise<void> {
  const { source, relativePath, indexedRelativePath } = data
  const target = getKnowledgeBaseFilePath(baseId, relativePath)
  if (!(await hasChanged(source, target))) return
  await refusePrivateFiles(source)
  await knowledgeLockManager.runExclusive(baseId, async () => {
    await copy(source, target)
    // It was made of the earlier content.
    if (indexedRelativePath) knowledgeItemService.updateIndexedRelativePath(id, undefined)
  })
}

/** Some sources are only names, such as those of files that came with a conversation. */
async function hasChanged(source: string, copied: string): Promise<boolean> {
  if (!path.isAbsolute(source) || path.extname(source).toLowerCase() !== path.extname(copied).toLowerCase())
    return false
  const [theirs, ours] = await Promise.all(
    [source, copied].map((file) => fs.stat(file).catch(() => undefined)),
  )
  if (!theirs?.isFile() || !ours) return false
  return theirs.size !== ours.size || theirs.mtimeMs > ours.mtimeMs
}

import fs from 'node:fs/promises'

import type { KnowledgeItem } from '@shared/data/knowledge'

import { untilFree } from '../core/atomicFiles/heldFiles'
import { shareThread } from '../core/shareThread'
import { knowledgeItemService } from '../data/knowledge/KnowledgeItemService'
import { getKnowledgeBaseFilePath, getKnowledgeWorkPath, nextFreeKnowledgeRelativePath } from './files/layout'
import { collectReservedPathsOfBase } from './files/reservedPaths'
import { knowledgeLockManager } from './jobs/knowledgeJobs'

/** A folder as another base has it, with the texts that were made of its files. Answers what is to be read now. */
export async function copyFolder(baseId: string, folder: KnowledgeItem): Promise<KnowledgeItem[]> {
  const from = folder.data.relativePath!
  const work = getKnowledgeWorkPath(baseId, `folder-${crypto.randomUUID()}`)
  try {
    await fs.cp(getKnowledgeBaseFilePath(folder.baseId, from), work, { recursive: true })
    return await knowledgeLockManager.runExclusive(baseId, async () => {
      const taken = collectReservedPathsOfBase(baseId).getTopLevelNames()
      const to = nextFreeKnowledgeRelativePath(from, (name) => !taken.has(name), false)
      await untilFree(() => fs.rename(work, getKnowledgeBaseFilePath(baseId, to)))
      const { source } = folder.data
      const copy = { type: 'directory', data: { source, relativePath: to } } as const
      const { id } = knowledgeItemService.createActive(baseId, copy)
      const leaves = await copyChildren(folder, { baseId, id, from: `${from}/`, to: `${to}/` })
      knowledgeItemService.updateStatus(id, 'processing')
      return leaves
    })
  } finally {
    await fs.rm(work, { recursive: true, force: true })
  }
}

interface Target {
  baseId: string
  /** The directory that gets them. */
  id: string
  /** What their paths begin with, before and now. */
  from: string
  to: string
}

async function copyChildren(folder: KnowledgeItem, target: Target): Promise<KnowledgeItem[]> {
  const { baseId, id: groupId, from, to } = target
  const move = (relativePath: string) => to + relativePath.slice(from.length)
  const leaves: KnowledgeItem[] = []
  for (const item of knowledgeItemService.getItemsByBaseId(folder.baseId, { groupId: folder.id })) {
    await shareThread()
    const { type, data } = item
    if (type === 'directory') {
      const copy = { type, data: { source: data.source }, groupId } as const
      const { id } = knowledgeItemService.createActive(baseId, copy)
      leaves.push(...(await copyChildren(item, { ...target, id })))
      knowledgeItemService.updateStatus(id, 'processing')
    } else if (type === 'file' && data.relativePath.startsWith(from)) {
      const { relativePath, indexedRelativePath: text } = data
      const moved = {
        ...data,
        relativePath: move(relativePath),
        ...(text && { indexedRelativePath: move(text) }),
      }
      leaves.push(knowledgeItemService.createActive(baseId, { type, data: moved, groupId }))
    }
  }
  return leaves
}

import fs from 'node:fs/promises'
import path from 'node:path'

import { getKnowledgeNoteText, type KnowledgeItem } from '@shared/data/knowledge'

import { application } from '../../core/application'
import { copy } from '../../core/atomicFiles/atomicStreams'
import { loggerService } from '../../core/logger'
import { knowledgeItemService } from '../../data/knowledge/KnowledgeItemService'
import { exists } from '../../files/fileOperations'
import { refusePrivateFiles } from '../../files/pageAccess'
import { readTextFileWithAutoEncoding } from '../../files/textDecoding'
import { knowledgeLockManager } from '../jobs/knowledgeJobs'
import { getKnowledgeBaseFilePath } from './layout'
import { captureNoteSnapshotFile } from './snapshots'

const logger = loggerService.withContext('KnowledgeChangedSource')

type ItemOf<Type> = Extract<KnowledgeItem, { type: Type }>

/**
 * Takes over what was written into the person's own file or note since it was added. Where that is gone, what the base
 * has stays; web pages are saved as they were.
 */
export async function takeChangedSource(item: KnowledgeItem): Promise<void> {
  if (item.type === 'file') await copyChangedFile(item)
  else if (item.type === 'note') await readChangedNote(item)
}

async function copyChangedFile({ id, baseId, data }: ItemOf<'file'>): Promise<void> {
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

async function readChangedNote({ id, baseId, data }: ItemOf<'note'>): Promise<void> {
  const { relativePath, content } = data
  // Saved answers have a title there. Absolute on another system will do: it may come from another computer.
  if (!/^([a-z]:)?[\\/].*\.md$/i.test(data.source)) return
  const source = await findNote(data.source)
  await refusePrivateFiles(source)
  const text = await readTextFileWithAutoEncoding(source).catch((error: unknown) => {
    logger.info('A note can not be read again; its earlier text stays', { itemId: id, source, error })
    return undefined
  })
  if (text === undefined) return
  const changed = getKnowledgeNoteText(source, text)
  if (changed === content) return
  await knowledgeLockManager.runExclusive(baseId, async () => {
    // The file first: a note whose text is the old one is read again the next time.
    if (relativePath) await captureNoteSnapshotFile(baseId, source, changed, relativePath)
    knowledgeItemService.updateNoteContent(id, changed)
  })
}

/** A note in the application's own folder lies where that is now. */
async function findNote(source: string): Promise<string> {
  const [, name] = /[\\/]Data[\\/]Notes[\\/](.+)$/.exec(source) ?? []
  if (!name || (await exists(source))) return source
  const found = path.join(application.getPath('feature.notes.data'), ...name.split(/[\\/]/))
  if (!(await exists(found))) return source
  knowledgeItemService.followMovedSources(source, found)
  return found
}

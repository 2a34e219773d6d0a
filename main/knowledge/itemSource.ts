import fs from 'node:fs/promises'

import type { KnowledgeItem } from '@shared/data/knowledge'

import { getKnowledgeBaseFilePath } from './files/layout'
import { isMissing } from '../files/pathGuards'

type KnowledgeSourceState = 'available' | 'missing' | 'unverifiable'

/** Whether that is still there from which an item would be read again: a folder of the user's, else the copy in the base. */
export async function classifyKnowledgeItemSource({
  baseId,
  type,
  data,
}: KnowledgeItem): Promise<KnowledgeSourceState> {
  // Notes hold their text themselves, and a page that was never read is on the web.
  if (type === 'note' || (type === 'url' && !data.relativePath)) return 'available'
  try {
    await fs.stat(type === 'directory' ? data.source : getKnowledgeBaseFilePath(baseId, data.relativePath!))
    return 'available'
  } catch (error) {
    return isMissing(error) ? 'missing' : 'unverifiable'
  }
}

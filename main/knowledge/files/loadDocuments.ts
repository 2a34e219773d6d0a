import fs from 'node:fs/promises'
import path from 'node:path'

import type { KnowledgeItem } from '@shared/data/knowledge'
import { z } from 'zod'

import { isDocument, readDocument } from '../../files/documents/readDocument'
import { readTextFileWithAutoEncoding } from '../../files/textDecoding'
import { getKnowledgeBaseFilePath } from './layout'
import { removeOkfFrontmatter } from './snapshots'

interface KnowledgeDocument {
  text: string
  /** Where the item comes from. */
  metadata: { source: string }
}

/** What an item says, as Markdown or plain text. A file that can't be read is a `DocumentError`. */
export async function loadKnowledgeItemDocuments(
  item: KnowledgeItem,
  signal?: AbortSignal,
): Promise<KnowledgeDocument[]> {
  const { source } = item.data
  const texts = await loadTexts(item, signal)
  return texts.map((text) => ({ text, metadata: { source } }))
}

async function loadTexts(item: KnowledgeItem, signal?: AbortSignal): Promise<string[]> {
  switch (item.type) {
    case 'file':
      return readFile(
        getKnowledgeBaseFilePath(item.baseId, item.data.indexedRelativePath ?? item.data.relativePath),
        signal,
      )
    case 'url':
      return [await readSnapshot(item, 'URL')]
    case 'note':
      return [await readSnapshot(item, 'note')]
    default:
      throw new Error(`Unsupported knowledge item type: ${item.type}`)
  }
}

async function readFile(file: string, signal?: AbortSignal): Promise<string[]> {
  const ext = path.extname(file).slice(1).toLowerCase()
  if (isDocument(ext)) return [await readDocument(file, { signal })]
  const text = await readTextFileWithAutoEncoding(file)
  return ext === 'draftsexport' ? readDrafts(text) : [text]
}

async function readSnapshot({ id, baseId, data }: KnowledgeItem, kind: 'URL' | 'note'): Promise<string> {
  if (!data.relativePath) throw new Error(`Knowledge ${kind} item ${id} has no captured snapshot to read`)
  return removeOkfFrontmatter(await fs.readFile(getKnowledgeBaseFilePath(baseId, data.relativePath), 'utf8'))
}

const draftsSchema = z.array(z.looseObject({ content: z.unknown() }))

/** The export of a notebook program: one document a draft. */
function readDrafts(text: string): string[] {
  let drafts: unknown
  try {
    drafts = JSON.parse(text)
  } catch (error) {
    throw new Error('Failed to parse Drafts export JSON', { cause: error })
  }
  return draftsSchema
    .parse(drafts)
    .map(({ content }) => (typeof content === 'string' ? content.trim() : ''))
    .filter(Boolean)
}

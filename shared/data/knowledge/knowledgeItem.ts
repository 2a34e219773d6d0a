import { nameOfPath } from '../../utils/nameOfPath'
import { readableAddress } from '../../utils/readableAddress'
import { z } from 'zod'

export const KnowledgeItemTypeSchema = /* @__PURE__ */ z.enum(['file', 'url', 'note', 'directory'])
export type KnowledgeItemType = z.infer<typeof KnowledgeItemTypeSchema>

/** Items with text of their own to search; a directory only holds others. */
export const INDEXABLE_KNOWLEDGE_ITEM_TYPES = ['file', 'url', 'note'] as const

/** Statuses of items that are being processed. */
export const KNOWLEDGE_ITEM_IN_FLIGHT_STATUSES = ['preparing', 'processing', 'reading', 'embedding'] as const

/** "preparing": a directory whose items are still being created. "deleting": can't be undone. */
export type KnowledgeItemStatus =
  | (typeof KNOWLEDGE_ITEM_IN_FLIGHT_STATUSES)[number]
  | 'completed'
  | 'failed'
  | 'deleting'

/** Data of an item by its type. Relative paths are relative to the base's directory and use "/". */
interface DataOf {
  file: {
    /** Where the file came from. */
    source: string
    /** Path of the copy in the base. */
    relativePath: string
    /** Its text as Markdown, if that is indexed in place of the file. */
    indexedRelativePath?: string
    /** The document processor that made the Markdown; absent when it came with the file. */
    processedBy?: string
  }
  url: {
    source: string
    url: string
    /** Path of the page as it was fetched. */
    relativePath?: string
  }
  note: { source: string; content: string; relativePath?: string }
  directory: { source: string; relativePath?: string }
}

interface ItemOf<Type extends KnowledgeItemType> {
  id: string
  baseId: string
  /** Id of the directory item that holds this one; null at the top level. */
  groupId: string | null
  type: Type
  data: DataOf[Type]
  status: KnowledgeItemStatus
  /** Set only when the status is "failed". */
  error: string | null
  createdAt: string
  updatedAt: string
}

export type KnowledgeItem = { [Type in KnowledgeItemType]: ItemOf<Type> }[KnowledgeItemType]

/** Type and data of an item, or of a source that is not stored yet. */
export type KnowledgeSource = {
  [Type in KnowledgeItemType]: Pick<ItemOf<Type>, 'type' | 'data'>
}[KnowledgeItemType]

export function getKnowledgeItemDisplayTitle({ type, data }: KnowledgeSource): string {
  const fileName = nameOfPath(data.relativePath ?? '')
  switch (type) {
    case 'note':
      // The copy in the base keeps the name that the note had at first.
      return withoutMd(nameOfNote(data.source) || fileName) || firstLine(data.content)
    case 'url':
      return withoutMd(fileName) || readableAddress(data.url || data.source)
    default:
      return fileName || nameOfPath(data.source)
  }
}

/**
 * Key that detects duplicates: two items of one type with the same key are the same source. An empty key matches none.
 */
export function getKnowledgeItemConflictKey({ type, data }: KnowledgeSource): string {
  switch (type) {
    case 'note':
      return firstLine(data.content)
    case 'url':
      return data.url.trim()
    default:
      return nameOfPath(data.relativePath ?? '') || nameOfPath(data.source)
  }
}

/** Text that a base indexes for a note: it begins with the note's name, so that a search finds it. */
export function getKnowledgeNoteText(path: string, text: string): string {
  const name = withoutMd(nameOfPath(path))
  const isNamed = text
    .trimStart()
    .replace(/^#+\s*/, '')
    .startsWith(name)
  return isNamed ? text : `${name}\n\n${text}`
}

/** File name of a note; "" for saved answers, whose source is a title instead of a path. */
const nameOfNote = (source: string) =>
  /^(?:\/|[A-Za-z]:[\\/]|\\\\).*\.md$/i.test(source) ? nameOfPath(source) : ''

const withoutMd = (name: string) => name.replace(/\.md$/i, '')

/** The first line with text. */
const firstLine = (content: string) =>
  content
    .trim()
    .split(/[\r\n]/, 1)[0]!
    .trimEnd()

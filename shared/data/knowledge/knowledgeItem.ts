import { nameOfPath } from '../../utils/nameOfPath'
import { readableAddress } from '../../utils/readableAddress'
import { z } from 'zod'

export const KnowledgeItemTypeSchema = /* @__PURE__ */ z.enum(['file', 'url', 'note', 'directory'])
export type KnowledgeItemType = z.infer<typeof KnowledgeItemTypeSchema>

/** What can be searched; a directory only holds others. */
export const INDEXABLE_KNOWLEDGE_ITEM_TYPES = ['file', 'url', 'note'] as const

/** Work on them is under way. */
export const KNOWLEDGE_ITEM_IN_FLIGHT_STATUSES = ['preparing', 'processing', 'reading', 'embedding'] as const

/** "preparing" is a directory whose items are still being created, "deleting" is final. */
export type KnowledgeItemStatus =
  | (typeof KNOWLEDGE_ITEM_IN_FLIGHT_STATUSES)[number]
  | 'completed'
  | 'failed'
  | 'deleting'

/** Relative paths lie in the directory of the base and have "/" between their parts. */
interface DataOf {
  file: {
    /** Where the user took it from. */
    source: string
    /** The copy in the base. */
    relativePath: string
    /** Its text as Markdown, when that is searched in its place. */
    indexedRelativePath?: string
    /** The document processor that has made it; absent where it came with the file. */
    processedBy?: string
  }
  url: {
    source: string
    url: string
    /** The page as it was read. */
    relativePath?: string
  }
  note: { source: string; content: string; relativePath?: string }
  directory: { source: string; relativePath?: string }
}

interface ItemOf<Type extends KnowledgeItemType> {
  id: string
  baseId: string
  /** The directory that holds it; null at the top. */
  groupId: string | null
  type: Type
  data: DataOf[Type]
  status: KnowledgeItemStatus
  /** Only of a failed one. */
  error: string | null
  createdAt: string
  updatedAt: string
}

export type KnowledgeItem = { [Type in KnowledgeItemType]: ItemOf<Type> }[KnowledgeItemType]

/** Anything that names its source as an item does. */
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

/** Two items of one type with the same key are the same source added twice; an empty key is like no other. */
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

/** What a base keeps of a note: its text under the name by which the person knows it. */
export function getKnowledgeNoteText(path: string, text: string): string {
  const name = withoutMd(nameOfPath(path))
  const isNamed = text
    .trimStart()
    .replace(/^#+\s*/, '')
    .startsWith(name)
  return isNamed ? text : `${name}\n\n${text}`
}

/** Saved answers have a title in place of a path. */
const nameOfNote = (source: string) =>
  /^(?:\/|[A-Za-z]:[\\/]|\\\\).*\.md$/i.test(source) ? nameOfPath(source) : ''

const withoutMd = (name: string) => name.replace(/\.md$/i, '')

/** The first that holds text. */
const firstLine = (content: string) =>
  content
    .trim()
    .split(/[\r\n]/, 1)[0]!
    .trimEnd()

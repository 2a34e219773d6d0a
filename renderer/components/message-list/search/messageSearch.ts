import { getShownText, getTopLevelPartEntries, type MessagePart, type TextPart } from '@shared/data/message'

import { projectCompletedMessageParts } from '@renderer/components/message'
import { findTextMatches, type SearchOptions } from '@renderer/components/message/find'
import { getPartId } from '@renderer/components/message/parts/entries'

import { groupMessageListItems } from '../groups'
import type { MessageListItem, PartsByMessageId } from '../types'
import { findTextPlaces, readSearchPieces, type SearchPiece, type TextPlace } from './textPlaces'

/** A text of a message in which words are looked for. */
interface SearchDocument {
  messageId: string
  partId: string
  role: MessageListItem['role']
  sourcePart: TextPart
  isMarkdown: boolean
}

export type SearchMatch = { key: string; groupKey: string; messageId: string } & (
  | { type: 'text'; partId: string; place: TextPlace }
  /** Stands for the answers of several models, of which not all need to be shown. */
  | { type: 'message-group'; partIds: string[] }
)

interface DocumentOptions {
  includeUser?: boolean
  renderUserTextAsMarkdown?: boolean
}

/** What readers see of finished messages; the work on an answer isn't searched. */
function projectMessageSearchDocuments(
  items: readonly MessageListItem[],
  parts: PartsByMessageId,
  { includeUser = true, renderUserTextAsMarkdown = false }: DocumentOptions = {},
): SearchDocument[] {
  return items.flatMap(({ id, role, status }) => {
    const isAnswer = role === 'assistant'
    if (isAnswer ? status === 'pending' : !includeUser) return []
    const entries = getTopLevelPartEntries(parts[id] ?? [])
    const shown = isAnswer ? projectCompletedMessageParts(entries).resultEntries : entries
    return shown.flatMap(({ part, index }) =>
      part.type === 'text' && part.text
        ? {
            messageId: id,
            partId: getPartId(id, index),
            role,
            sourcePart: part,
            isMarkdown: isAnswer || renderUserTextAsMarkdown,
          }
        : [],
    )
  })
}

/** "H<sub>2</sub>O" and "**over**due" are one word. */
const MARKS_IN_WORDS = /\*+|~~|<\/?[a-z]+>/gi

/** By part: a part that changes is a new object. */
const pieces = new WeakMap<MessagePart, SearchPiece[]>()
const places = new WeakMap<MessagePart, { criteria: string; found: TextPlace[] }>()

/** A question may refer to another conversation, of which its reader sees the name. */
const readText = ({ sourcePart, role }: SearchDocument): string =>
  role === 'user' ? getShownText(sourcePart) : sourcePart.text

function getSearchPieces(document: SearchDocument): SearchPiece[] {
  const { sourcePart, isMarkdown } = document
  if (!isMarkdown) return [{ text: readText(document), isCode: false }]
  const known = pieces.get(sourcePart) ?? readSearchPieces(readText(document))
  pieces.set(sourcePart, known)
  return known
}

const getCriteriaKey = (query: string, { caseSensitive, wholeWord }: SearchOptions): string =>
  `${query.trim()}\0${caseSensitive ? 1 : 0}${wholeWord ? 1 : 0}`

function findPlaces(document: SearchDocument, query: string, options: SearchOptions): TextPlace[] {
  const { sourcePart } = document
  const criteria = getCriteriaKey(query, options)
  const known = places.get(sourcePart)
  if (known?.criteria === criteria) return known.found
  // To read all Markdown of a long conversation takes seconds; most of it has none of the words.
  const words = query.split(/[^\p{L}\p{N}]+/u)
  const source = readText(document).replace(MARKS_IN_WORDS, '')
  const mayMatch = words.every((word) => !word || findTextMatches(source, word).length > 0)
  const found = mayMatch ? findTextPlaces(getSearchPieces(document), query, options) : []
  places.set(sourcePart, { criteria, found })
  return found
}

/** Every place at which a conversation has the text, in the order in which it is read. */
export function computeMessageSearchMatches(
  items: readonly MessageListItem[],
  parts: PartsByMessageId,
  query: string,
  options: SearchOptions & DocumentOptions = {},
): SearchMatch[] {
  const wanted = query.trim()
  if (!wanted) return []
  return [...groupMessageListItems(items)].flatMap(([groupKey, group]): SearchMatch[] => {
    const documents = projectMessageSearchDocuments(group, parts, options)
    if (group.length > 1) {
      const found = documents.filter((document) => findPlaces(document, wanted, options).length > 0)
      if (!found[0]) return []
      const { messageId } = found[0]
      const partIds = found.map(({ partId }) => partId)
      return [{ type: 'message-group', key: `message-group:${groupKey}`, groupKey, messageId, partIds }]
    }
    return documents.flatMap((document) => {
      const { partId, messageId } = document
      return findPlaces(document, wanted, options).map((place, index): SearchMatch => ({
        type: 'text',
        key: `${partId}:${index}`,
        groupKey,
        messageId,
        partId,
        place,
      }))
    })
  })
}

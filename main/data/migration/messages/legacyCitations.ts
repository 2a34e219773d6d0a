import type { MessagePart } from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

/** What an answer was based on, as the earlier generation kept it in a block of its own. */

type Block = Record<string, unknown>

/** The pages of the web, for the list of sources. */
export function extractSourceUrlParts({ response }: Block): MessagePart[] {
  const results = isRecord(response) ? response['results'] : undefined
  if (!Array.isArray(results)) return []
  return results.flatMap((result: unknown, index): MessagePart[] => {
    const { url, title } = isRecord(result) ? result : {}
    if (typeof url !== 'string' || !url) return []
    const sourceId = `citation-${index}`
    return [{ type: 'source-url', sourceId, url, ...(typeof title === 'string' && { title }) }]
  })
}

/** All of it, for the marks in the text. */
export function extractCitationReferences({ response, knowledge, memories }: Block): unknown[] {
  const references: unknown[] = []
  const add = (citationType: string, content: unknown) =>
    references.push({ category: 'citation', citationType, content })
  if (isRecord(response)) add('web', pick(response, ['results', 'source']))
  if (isFilled(knowledge))
    add(
      'knowledge',
      knowledge.filter(isRecord).map((hit) => pick(hit, KNOWLEDGE)),
    )
  if (isFilled(memories))
    add(
      'memory',
      memories.filter(isRecord).map((hit) => pick(hit, MEMORY)),
    )
  return references
}

const KNOWLEDGE = ['id', 'content', 'sourceUrl', 'type', 'file', 'metadata']
const MEMORY = ['id', 'memory', 'hash', 'createdAt', 'updatedAt', 'score', 'metadata']

const isFilled = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > 0

const pick = (record: Block, names: readonly string[]) =>
  withoutAbsent(Object.fromEntries(names.map((name) => [name, record[name]])))

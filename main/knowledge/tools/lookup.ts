import { randomBytes } from 'node:crypto'
import path from 'node:path'

import { DataApiError, ErrorCode } from '@shared/data/api/errors'
import {
  getKnowledgeItemDisplayTitle,
  type KnowledgeBase,
  KnowledgeAddItemInputSchema,
  type KnowledgeItem,
  type KnowledgeItemType,
} from '@shared/data/knowledge'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('KnowledgeLookup')

/**
 * What models do with knowledge bases, in chats as in agents. `allowedIds` are the bases that they may touch; an empty
 * list means all. A text as answer tells the model what went wrong, or what to do next.
 */

const service = () => application.get('KnowledgeService')

interface KnowledgeHit {
  /** The answer cites the passage by it. */
  id: string
  baseId: string
  conceptId: string
  title: string
  type: KnowledgeItemType
  content: string
  score: number
}

const createCitationIds = () => {
  const call = randomBytes(4).toString('hex')
  return (position: number) => `${call}-${position + 1}`
}

const isAllowed = (baseId: string, allowedIds: readonly string[]) =>
  allowedIds.length === 0 || allowedIds.includes(baseId)

function refuseStranger(baseId: string, allowedIds: readonly string[]): string | undefined {
  if (isAllowed(baseId, allowedIds)) return undefined
  logger.warn('A model asked for a knowledge base outside its scope', { baseId })
  return `Knowledge base "${baseId}" is not available to this assistant.`
}

// ---- searching ------------------------------------------------------------------------------------------

const NO_MATCHES =
  'No matches in the requested knowledge bases. If you are not sure which bases to search, call kb_list first to inspect available bases and their sample sources, then retry kb_search with refined baseIds or query.'

/** Without ids: in all that are allowed. */
export async function searchKnowledge(
  { query, baseIds }: { query: string; baseIds: readonly string[] },
  allowedIds: readonly string[],
): Promise<KnowledgeHit[] | string> {
  const wanted = baseIds.length > 0 ? baseIds : allowedIds.length > 0 ? allowedIds : listIds()
  const targets = [...new Set(wanted)].filter((id) => isAllowed(id, allowedIds))
  if (targets.length < new Set(wanted).size) {
    logger.warn('Dropped baseIds outside the assistant scope', { baseIds, allowedIds })
  }
  const outcomes = await Promise.allSettled(targets.map((baseId) => searchBase(baseId, query)))
  const failures = outcomes.filter((outcome) => outcome.status === 'rejected')
  for (const { reason } of failures) logger.error('A knowledge base could not be searched', reason)
  if (failures.length > 0 && failures.length === outcomes.length) {
    return getErrorMessage(failures[0]!.reason) || 'All targeted knowledge bases failed to search.'
  }
  const best = new Map<string, Omit<KnowledgeHit, 'id'>>()
  for (const hit of outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? outcome.value : []))) {
    const known = best.get(hit.content)
    if (!known || hit.score > known.score) best.set(hit.content, hit)
  }
  if (best.size === 0) return NO_MATCHES
  const idOf = createCitationIds()
  return [...best.values()]
    .sort((one, other) => other.score - one.score)
    .map((hit, position) => ({ id: idOf(position), ...hit }))
}

const listIds = () =>
  service()
    .listBases()
    .map(({ id }) => id)

async function searchBase(baseId: string, query: string): Promise<Omit<KnowledgeHit, 'id'>[]> {
  const results = await service().search(baseId, query)
  return results.map(({ conceptId, title, metadata, pageContent, score }) => ({
    baseId,
    conceptId,
    title,
    type: metadata.itemType,
    content: pageContent,
    score: Math.min(1, Math.max(0, score)),
  }))
}

// ---- reading --------------------------------------------------------------------------------------------

interface ReadInput {
  baseId: string
  conceptId: string
  charStart?: number
  charEnd?: number
  pattern?: string
  ignoreCase?: boolean
  maxMatches?: number
}

export async function readOrGrepConcept(
  input: ReadInput,
  allowedIds: readonly string[],
): Promise<object | string> {
  const { baseId, conceptId, pattern, ignoreCase, maxMatches, charStart, charEnd } = input
  const refusal = refuseStranger(baseId, allowedIds)
  if (refusal) return refusal
  const id = createCitationIds()(0)
  try {
    if (!pattern) {
      const { itemType, ...read } = await service().readConcept(baseId, conceptId, { charStart, charEnd })
      return { id, baseId, type: itemType, ...read }
    }
    const { itemType, ...found } = await service().grepConcept(baseId, conceptId, {
      pattern,
      ignoreCase,
      maxMatches,
    })
    if (found.totalMatches > 0) return { id, baseId, type: itemType, ...found }
    return `No matches for that pattern in "${conceptId}". Try a broader pattern, or omit \`pattern\` to read the document directly.`
  } catch (error) {
    return conceptLookupError(error, baseId, conceptId)
  }
}

function conceptLookupError(error: unknown, baseId: string, conceptId: string): string {
  const missing = findMissing(error)
  if (missing === 'KnowledgeBase') return baseNotFound(baseId)
  if (missing === 'KnowledgeConceptContent') {
    return `Document "${conceptId}" in knowledge base "${baseId}" has no readable content right now (it may be re-indexing). Retry shortly; the conceptId itself is valid.`
  }
  if (missing) {
    return `No document with conceptId "${conceptId}" in knowledge base "${baseId}". Verify the conceptId against a kb_search result (its conceptId field) and the baseId.`
  }
  logger.error('A document of a knowledge base could not be read', { baseId, conceptId }, error)
  return getErrorMessage(error)
}

const baseNotFound = (baseId: string) =>
  `Knowledge base "${baseId}" not found. Call kb_list to see the available bases.`

const findMissing = (error: unknown): string | undefined =>
  error instanceof DataApiError && error.code === ErrorCode.NOT_FOUND
    ? String(error.details?.['resource'])
    : undefined

// ---- what there is --------------------------------------------------------------------------------------

const SAMPLE_SOURCES = 5
const SNIPPET_CHARS = 80

export function readTree(
  { baseId, ...options }: { baseId: string; maxDepth?: number; limit?: number },
  allowedIds: readonly string[],
): object | string {
  const refusal = refuseStranger(baseId, allowedIds)
  if (refusal) return refusal
  try {
    const tree = service().getOrganizationTree(baseId, options)
    return tree.nodes.length > 0 ? { baseId, ...tree } : `Knowledge base "${baseId}" has no items yet.`
  } catch (error) {
    return findMissing(error) ? baseNotFound(baseId) : getErrorMessage(error)
  }
}

export function listKnowledgeBases(
  { query = '', groupId }: { query?: string; groupId?: string },
  allowedIds: readonly string[],
): object[] | string {
  const wanted = query.trim().toLowerCase()
  const bases = service()
    .listBases()
    .filter((base) => isAllowed(base.id, allowedIds) && (!groupId || base.groupId === groupId))
    .map(describeBase)
    .filter(({ name, sampleSources }) =>
      [name, ...sampleSources].some((text) => text.toLowerCase().includes(wanted)),
    )
  if (bases.length > 0) return bases
  return wanted || groupId
    ? 'No knowledge bases match the filter. Retry with a broader query or omit groupId to see all available bases.'
    : 'No knowledge bases are available for this assistant. Inform the user that no knowledge base is configured rather than retrying.'
}

function describeBase({ id, name, groupId, status }: KnowledgeBase) {
  const common = { id, name, groupId, status }
  if (status !== 'completed') return { ...common, itemsUnavailable: true, sampleSources: [] }
  const items = service().listRootItems(id)
  const sampleSources = items
    .filter(({ status }) => status !== 'deleting')
    .map(describeSource)
    .filter(Boolean)
    .slice(0, SAMPLE_SOURCES)
  return { ...common, itemCount: items.length, sampleSources }
}

function describeSource(item: KnowledgeItem): string {
  const { type, data } = item
  if (type === 'url') return data.url.trim()
  if (type === 'directory') return data.source.trim()
  const text = type === 'note' ? firstLineOf(data.content) : getKnowledgeItemDisplayTitle(item)
  return text.length > SNIPPET_CHARS ? `${text.slice(0, SNIPPET_CHARS - 1).toWellFormed()}…` : text
}

const firstLineOf = (text: string) => text.trim().split(/\r?\n/, 1)[0]!.trim()

// ---- changing -------------------------------------------------------------------------------------------

interface ManageInput {
  baseId: string
  action: string
  type?: string
  path?: string
  url?: string
  content?: string
  title?: string
  conceptIds?: readonly string[]
}

export async function manageKnowledge(
  input: ManageInput,
  allowedIds: readonly string[],
): Promise<object | string> {
  const { baseId, action, conceptIds = [] } = input
  const refusal = refuseStranger(baseId, allowedIds)
  if (refusal) return refusal
  try {
    if (action === 'add') {
      const item = buildAddInput(input)
      if (typeof item === 'string') return item
      await service().addConcepts(baseId, [KnowledgeAddItemInputSchema.parse(item)])
      return { action, added: [item.data.source] }
    }
    if (action === 'delete') {
      if (conceptIds.length > 0) return { action, ...(await service().deleteConcepts(baseId, conceptIds)) }
      return 'kb_manage delete requires `conceptIds` — one or more Concept IDs to remove.'
    }
    if (action === 'refresh') {
      if (conceptIds.length > 0) return { action, ...(await service().refreshConcepts(baseId, conceptIds)) }
      return 'kb_manage refresh requires `conceptIds` — one or more Concept IDs to re-index.'
    }
    return 'kb_manage requires `action` to be "add", "delete", or "refresh".'
  } catch (error) {
    if (findMissing(error)) return baseNotFound(baseId)
    logger.error('A knowledge base could not be changed', { baseId, action }, error)
    return getErrorMessage(error)
  }
}

function buildAddInput({ type, path: file, url, content, title }: ManageInput) {
  switch (type) {
    case 'file':
      if (file) return { type, data: { source: path.basename(file), path: file } }
      return 'kb_manage add with type "file" requires `path` — an absolute local file path.'
    case 'url':
      return url ? { type, data: { source: url, url } } : 'kb_manage add with type "url" requires `url`.'
    case 'note': {
      if (!content) return 'kb_manage add with type "note" requires `content`.'
      const text = title ? `# ${title}\n\n${content}` : content
      return { type, data: { source: title || firstLineOf(content) || 'note', content: text } }
    }
    default:
      return 'kb_manage add requires `type` to be "file", "url", or "note".'
  }
}

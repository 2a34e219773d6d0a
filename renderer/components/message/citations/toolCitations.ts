import { parseFunctionCallToolName } from '@shared/ai/toolNames'
import {
  getToolNameFromPart,
  isDeferredToolOutput,
  isToolUIPart,
  type MessagePart,
  readZentriMeta,
} from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'
import { z } from 'zod'

import { extractOutputMetadata, isMcpContent } from '../tools/outputMetadata'
import { ZENTRI_TOOLS_MCP_SERVER } from '../tools/toolNames'
import { type MessageCitations, toExportable } from './markers'
import type { CitationRecord } from './record'
import { convertSourcesToCitations } from './references'

const CITABLE_TOOL_NAMES: ReadonlySet<unknown> = new Set(['web_search', 'web_fetch', 'kb_search', 'kb_read'])

/** The tool whose results an answer may cite; undefined for every other part. */
function resolveCitableToolName(part: MessagePart): string | undefined {
  if (!isToolUIPart(part) || part.state !== 'output-available') return undefined
  const name = getToolNameFromPart(part)
  if (CITABLE_TOOL_NAMES.has(name)) {
    // Any server may have a tool of that name.
    return part.type !== 'dynamic-tool' || isOwnTool(part, part.output) ? name : undefined
  }
  if (name === 'tool_invoke') {
    const invoked = isRecord(part.input) ? part.input['name'] : undefined
    return CITABLE_TOOL_NAMES.has(invoked) ? (invoked as string) : undefined
  }
  const { serverPart, toolPart } = parseFunctionCallToolName(name) ?? {}
  return serverPart === ZENTRI_TOOLS_MCP_SERVER && CITABLE_TOOL_NAMES.has(toolPart) ? toolPart : undefined
}

function isOwnTool(part: MessagePart, output: unknown): boolean {
  const meta = isToolUIPart(part) ? readZentriMeta(part)?.tool : undefined
  return [meta, extractOutputMetadata(output).metadata].some(
    (tool) => tool?.serverId === ZENTRI_TOOLS_MCP_SERVER || tool?.serverName === ZENTRI_TOOLS_MCP_SERVER,
  )
}

// ---- what the tools answer --------------------------------------------------------------------------------

const pagesSchema = z.array(
  z.object({
    id: z.string(),
    url: z.string(),
    title: z.string().default(''),
    content: z.string().default(''),
  }),
)
const kbHitSchema = z.object({
  id: z.string(),
  baseId: z.string().optional(),
  conceptId: z.string().optional(),
  title: z.string().default(''),
  content: z.string().default(''),
})
const kbReadOutputSchema = z.object({
  id: z.string(),
  baseId: z.string(),
  conceptId: z.string(),
  title: z.string().default(''),
  content: z.string(),
})
const kbGrepOutputSchema = kbReadOutputSchema
  .omit({ content: true })
  .extend({ matches: z.array(z.object({ snippet: z.string() })) })

const SNIPPET_LENGTH = 300

type KnowledgeReadCitation = z.infer<typeof kbReadOutputSchema>

function parseKbReadCitation(output: unknown): KnowledgeReadCitation | undefined {
  const read = kbReadOutputSchema.safeParse(output)
  if (read.success) {
    return read.data.id ? { ...read.data, content: read.data.content.slice(0, SNIPPET_LENGTH) } : undefined
  }
  const { data: found } = kbGrepOutputSchema.safeParse(output)
  if (!found?.id || found.matches.length === 0) return undefined
  const { matches, ...rest } = found
  return { ...rest, content: matches.map(({ snippet }) => snippet).join(' … ') }
}

/** The answer itself: agents get it as a text in the form of their protocol. */
function readAnswer(output: unknown): unknown {
  // The whole texts have stayed behind, but not what the results are.
  if (isDeferredToolOutput(output)) return output.skeleton
  const { response } = extractOutputMetadata(output)
  const content = isRecord(response) ? response['content'] : response
  const text =
    isMcpContent(content) && content.length > 0 ? content.map((item) => item.text ?? '').join('') : response
  if (typeof text !== 'string') return text
  try {
    return JSON.parse(text) as unknown
  } catch {
    return text // A sentence, such as that nothing was found.
  }
}

type Found = Omit<CitationRecord, 'number'> & { id: string }

function readResults(tool: string, output: unknown): Found[] {
  const answer = readAnswer(output)
  if (tool === 'web_search' || tool === 'web_fetch') {
    const { data = [] } = pagesSchema.safeParse(answer)
    return data.map((page) => ({
      ...page,
      title: page.title || page.url,
      showFavicon: true,
      type: 'websearch',
    }))
  }
  const read = tool === 'kb_read' && parseKbReadCitation(answer)
  const hits = read ? [read] : (z.array(kbHitSchema).safeParse(answer).data ?? [])
  return hits.map(({ id, title, content, baseId, conceptId }) => ({
    id,
    title,
    content,
    ...(baseId && conceptId && { document: { baseId, conceptId } }),
    url: '',
    showFavicon: true,
    type: 'knowledge',
  }))
}

/** By part: one that is settled stays the same object while the answer goes on. */
const resultsByPart = new WeakMap<MessagePart, Found[]>()

function resultsOf(part: MessagePart): Found[] {
  const known = resultsByPart.get(part)
  if (known) return known
  const tool = resolveCitableToolName(part)
  const results = tool && isToolUIPart(part) ? readResults(tool, part.output) : []
  resultsByPart.set(part, results)
  return results
}

const NO_CITATIONS: MessageCitations = { byId: new Map(), byMarkerNumber: new Map() }

/** Everything that the text of a message may cite. A page that was found twice is one source. */
export function resolveMessageCitations(parts: readonly MessagePart[]): MessageCitations {
  const results = parts.flatMap((part) => (isToolUIPart(part) ? resultsOf(part) : []))
  if (results.length === 0) return NO_CITATIONS
  const byPage = new Map<string, CitationRecord>()
  const byId = new Map<string, CitationRecord>()
  const byMarkerNumber = new Map<number, CitationRecord>()
  for (const [index, { id, ...result }] of results.entries()) {
    const citation = (result.url && byPage.get(result.url)) || { ...result, number: 0 }
    if (result.url) byPage.set(result.url, citation)
    byId.set(id, citation)
    byMarkerNumber.set(index + 1, citation)
  }
  return { byId, byMarkerNumber }
}

/** A text with its sources as numbers in brackets, for other programs. */
export function toExportableCitations(content: string, parts: readonly MessagePart[]) {
  const exportable = toExportable(content, resolveMessageCitations(parts))
  return exportable.cited.length > 0 ? exportable : { ...exportable, cited: convertSourcesToCitations(parts) }
}

import { type ComposerNode, createComposerTokenNode, createTextContent } from './composerDocument'
import type { ComposerToken } from './composerToken'

/** Text that stands for a token, such as the name of a skill between slashes. */
export interface MarkerRule {
  id: string
  /** Global. */
  pattern: RegExp
  /** The place in the line that becomes the token; nothing when the match means nothing. */
  resolve(match: RegExpExecArray): Marker | null | undefined
}

interface Marker {
  from: number
  to: number
  token: ComposerToken
}

/** The markers of a line by their places; at one start the shorter comes first, then the rule that was named first. */
function collectLineMarkers(line: string, rules: readonly MarkerRule[]): Marker[] {
  return rules
    .flatMap(({ pattern, resolve }) => [...line.matchAll(pattern)].map((match) => resolve(match)))
    .filter((marker) => marker != null)
    .filter(({ from, to }) => from >= 0 && to > from && to <= line.length)
    .toSorted((a, b) => a.from - b.from || a.to - b.to)
}

/** Adds a line to the content; true when it held a marker. */
function appendMarkedLineContent(
  content: ComposerNode[],
  line: string,
  rules: readonly MarkerRule[],
): boolean {
  let end = 0
  for (const { from, to, token } of collectLineMarkers(line, rules)) {
    if (from < end) continue
    content.push(...createTextContent(line.slice(end, from)), createComposerTokenNode(token))
    end = to
  }
  content.push(...createTextContent(line.slice(end)))
  return end > 0
}

/** Text as the content of a paragraph, with a token for each marker. */
export function createComposerTokenMarkerInlineContent(
  text: string,
  rules: readonly MarkerRule[],
): { content: ComposerNode[]; hasToken: boolean } {
  if (rules.length === 0) return { content: createTextContent(text), hasToken: false }
  const content: ComposerNode[] = []
  let hasToken = false
  for (const [index, line] of text.split(/\r\n?|\n/).entries()) {
    if (index > 0) content.push({ type: 'hardBreak' })
    hasToken = appendMarkedLineContent(content, line, rules) || hasToken
  }
  return { content, hasToken }
}

type ResolveName = (name: string) => ComposerToken | null | undefined

/** "/name/", as copied texts write a skill. */
export const createSkillMarkerRule = (resolveSkillMarker: ResolveName): MarkerRule => ({
  id: 'skill',
  pattern: /(^|\s)\/([^\s/]+)\/(?=\s|$)/g,
  resolve: resolveNamed(resolveSkillMarker),
})

/** "#name#", as copied texts write a knowledge base. */
export const createKnowledgeBaseMarkerRule = (resolveKnowledgeBaseMarker: ResolveName): MarkerRule => ({
  id: 'knowledge',
  pattern: /(^|\s)#([^#]+)#(?=\s|$)/g,
  resolve: resolveNamed((name) => resolveKnowledgeBaseMarker(name.trim())),
})

const resolveNamed =
  (resolveName: ResolveName): MarkerRule['resolve'] =>
  ({ index, 1: prefix = '', 2: name = '' }) => {
    const token = resolveName(name)
    const from = index + prefix.length
    return token && { from, to: from + name.length + 2, token }
  }

import { estimateTokenCount } from '../../../shared/ai/tokenEstimate.ts'

/**
 * Cuts documents into the pieces that are searched. Sizes are meant in tokens and become numbers of characters by one
 * estimate a document; a cut goes to the best place shortly before the limit: a heading rather than a sentence, a
 * sentence rather than a word, and never into a block of code if that can be helped.
 */

export interface ChunkSettings {
  chunkSize: number
  chunkOverlap: number
  chunkStrategy: 'structured' | 'delimiter'
  /** In escaped form. */
  chunkSeparator: string
}

interface Chunk {
  /** From 0, over the whole material. */
  unitIndex: number
  /** Its span in the text of the material. */
  charStart: number
  charEnd: number
  text: string
}

export interface ChunkedMaterial {
  contentText: string
  chunks: Chunk[]
}

interface BreakPoint {
  pos: number
  score: number
}
interface Span {
  start: number
  end: number
}
interface Piece extends Span {
  text: string
}

const JOINER = '\n\n'
/** Where breaks are looked for: the last part of a piece. */
const WINDOW_RATIO = 0.3
/** How much less a break counts at the beginning of that window than at the limit. */
const DECAY_FACTOR = 0.7

/** A break comes before the match. */
const BREAK_PATTERNS: { pattern: RegExp; score: number }[] = [
  { pattern: /\n(?=# )/g, score: 100 },
  { pattern: /\n(?=## )/g, score: 90 },
  { pattern: /\n(?=### )/g, score: 80 },
  { pattern: /\n(?=#{4,6} )/g, score: 70 },
  { pattern: /\n(?=(?:---|\*\*\*|___)\s*\n)/g, score: 65 },
  { pattern: /\n(?=```)/g, score: 60 },
  { pattern: /\n\s*\n/g, score: 50 },
  { pattern: /\n(?=\s*(?:[-*+]|\d+[.)]) )/g, score: 30 },
  { pattern: /(?<=[.!?…]["')\]]?) |(?<=[。！？])/g, score: 25 },
  { pattern: /\n/g, score: 20 },
  { pattern: / |(?<=[，、；])/g, score: 2 },
]
const STRUCTURED_SEPARATOR_SCORE = 55
const DELIMITER_SEPARATOR_SCORE = 100
const DELIMITER_FALLBACKS = [
  { separator: '\n\n', score: 50 },
  { separator: '\n', score: 20 },
  { separator: '。', score: 15 },
  { separator: '. ', score: 15 },
  { separator: ' ', score: 2 },
]

export function chunkKnowledgeDocuments(
  settings: ChunkSettings,
  documents: readonly { text: string }[],
): ChunkedMaterial {
  const chunks: Chunk[] = []
  let base = 0
  for (const { text } of documents) {
    for (const { start, end, text: piece } of splitTextWithOffsets(text, settings)) {
      chunks.push({ unitIndex: chunks.length, charStart: base + start, charEnd: base + end, text: piece })
    }
    base += text.length + JOINER.length
  }
  return { contentText: documents.map(({ text }) => text).join(JOINER), chunks }
}

function splitTextWithOffsets(text: string, settings: ChunkSettings): Piece[] {
  if (!text.trim()) return []
  const size = Math.max(1, settings.chunkSize)
  const overlap = Math.min(Math.max(0, settings.chunkOverlap), size - 1)
  const strategy = settings.chunkStrategy ?? 'structured'
  const separator = unescapeSeparator(settings.chunkSeparator ?? '')

  const charactersPerToken = text.length / Math.max(1, estimateTokenCount(text))
  const limit = Math.max(1, Math.round(size * charactersPerToken))
  const overlapLength = Math.min(Math.round(overlap * charactersPerToken), limit - 1)
  const window = Math.max(1, Math.round(limit * WINDOW_RATIO))
  const fences = strategy === 'structured' ? findCodeFences(text) : []

  const pieces: Piece[] = []
  for (let cursor = 0; ;) {
    let end = Math.min(cursor + limit, text.length)
    if (end < text.length) {
      const breaks = scanBreakPoints(text, { strategy, separator }, { start: end - window, end })
      const best = findBestCutoff(breaks, end, window, fences)
      if (best > cursor && best <= end) end = best
      end = besideCharacter(text, end, cursor)
    }
    const piece = trimToChunk(text, cursor, end)
    if (piece) pieces.push(piece)
    if (end >= text.length) return pieces
    const next = besideWord(text, besideCharacter(text, end - overlapLength, cursor), end)
    cursor = next > cursor ? next : end
  }
}

/** Not between the two halves of a character: no half can be stored or sent. */
function besideCharacter(text: string, at: number, after: number): number {
  if (!/^[\uD800-\uDBFF][\uDC00-\uDFFF]$/.test(text.slice(at - 1, at + 1))) return at
  return at - 1 > after ? at - 1 : at + 1
}

/** The rest of a word that was begun before, in writing that has blanks. */
const REST_OF_WORD = /^[^\s\p{scx=Han}\p{scx=Hira}\p{scx=Kana}]{1,40}\s/u

/** People read passages from their beginning on. */
function besideWord(text: string, at: number, end: number): number {
  if (!/^\S{2}$/u.test(text.slice(at - 1, at + 1))) return at
  return at + (REST_OF_WORD.exec(text.slice(at, end))?.[0].length ?? 0)
}

/** What a pattern may have to see around the place that it finds. */
const SIGHT = 64

/**
 * The places within the span, by position; of several at one place the strongest counts. Most of a long document is
 * never looked at.
 */
function scanBreakPoints(
  text: string,
  { strategy, separator }: { strategy: ChunkSettings['chunkStrategy']; separator: string },
  { start, end }: Span,
): BreakPoint[] {
  const from = Math.max(0, start - SIGHT - separator.length)
  const part = text.slice(from, end + SIGHT)
  const scores = new Map<number, number>()
  const offer = (at: number, score: number) => {
    const pos = from + at
    if (pos >= start && pos <= end && score > (scores.get(pos) ?? 0)) scores.set(pos, score)
  }
  if (strategy === 'structured') {
    for (const { pattern, score } of BREAK_PATTERNS) {
      for (const { index } of part.matchAll(pattern)) offer(index, score)
    }
    addLiteralBreaks(part, separator, STRUCTURED_SEPARATOR_SCORE, offer)
  } else {
    addLiteralBreaks(part, separator, DELIMITER_SEPARATOR_SCORE, offer)
    for (const fallback of DELIMITER_FALLBACKS) {
      addLiteralBreaks(part, fallback.separator, fallback.score, offer)
    }
  }
  return [...scores].map(([pos, score]) => ({ pos, score })).sort((one, other) => one.pos - other.pos)
}

/** Behind the literal, which closes what it stands after. */
function addLiteralBreaks(
  text: string,
  literal: string,
  score: number,
  offer: (pos: number, score: number) => void,
): void {
  if (!literal) return
  for (let at = text.indexOf(literal); at >= 0; at = text.indexOf(literal, at + literal.length)) {
    offer(at + literal.length, score)
  }
}

function findCodeFences(text: string): Span[] {
  const marks = [...text.matchAll(/\n```/g)].map(({ index }) => index)
  const fences: Span[] = []
  for (let at = 0; at < marks.length; at += 2) {
    const close = marks[at + 1]
    fences.push({ start: marks[at]!, end: close === undefined ? text.length : close + 4 })
  }
  return fences
}

function findBestCutoff(
  breaks: readonly BreakPoint[],
  target: number,
  window: number,
  fences: readonly Span[],
): number {
  let [bestScore, bestPos] = [-1, target]
  for (const { pos, score } of breaks) {
    if (pos < target - window) continue
    if (pos > target) break
    if (isInsideCodeFence(pos, fences)) continue
    const distance = (target - pos) / window
    const weighted = score * (1 - distance ** 2 * DECAY_FACTOR)
    if (weighted > bestScore) [bestScore, bestPos] = [weighted, pos]
  }
  return bestPos
}

/** Its edges are good places to cut. */
function isInsideCodeFence(pos: number, fences: readonly Span[]): boolean {
  let [low, high] = [0, fences.length - 1]
  while (low <= high) {
    const middle = (low + high) >> 1
    const { start, end } = fences[middle]!
    if (pos <= start) high = middle - 1
    else if (pos >= end) low = middle + 1
    else return true
  }
  return false
}

function trimToChunk(text: string, start: number, end: number): Piece | null {
  const span = text.slice(start, end)
  const from = start + span.length - span.trimStart().length
  const trimmed = span.trim()
  return trimmed ? { text: trimmed, start: from, end: from + trimmed.length } : null
}

const ESCAPES: Record<string, string> = { n: '\n', r: '\r', t: '\t', '\\': '\\' }

const unescapeSeparator = (separator: string): string =>
  separator.replace(/\\([nrt\\])/g, (_whole, sign: string) => ESCAPES[sign]!)

// ---- to the exact limit of a local model ------------------------------------------------------------------

interface TokenLimit {
  maxTokens: number
  overlapTokens: number
  countTokens(text: string): number | Promise<number>
}

const PREFERRED_BOUNDARIES = ['\n\n', '\n', '。', '！', '？', '. ', '! ', '? ', '；', '; ', '，', ', ', ' ']
const BOUNDARY_MIN_RATIO = 0.5

/** Cuts those pieces again that are longer than the model takes, by the model's own count. */
export async function refineChunksByTokenLimit(
  { contentText, chunks }: ChunkedMaterial,
  { maxTokens, overlapTokens, countTokens }: TokenLimit,
): Promise<ChunkedMaterial> {
  const most = Math.max(1, Math.floor(maxTokens))
  const overlap = Math.min(Math.max(0, Math.floor(overlapTokens)), most - 1)
  const refined: Piece[] = []
  for (const { text, charStart: start, charEnd: end } of chunks) {
    if ((await countTokens(text)) <= most) refined.push({ text, start, end })
    else
      refined.push(...(await splitChunkByTokenLimit(contentText, { start, end }, most, overlap, countTokens)))
  }
  return {
    contentText,
    chunks: refined.map(({ text, start, end }, unitIndex) => ({
      unitIndex,
      charStart: start,
      charEnd: end,
      text,
    })),
  }
}

async function splitChunkByTokenLimit(
  text: string,
  { start, end: limit }: Span,
  maxTokens: number,
  overlapTokens: number,
  countTokens: TokenLimit['countTokens'],
): Promise<Piece[]> {
  const fits = async (from: number, to: number, most: number) => {
    const piece = trimToChunk(text, from, to)
    return !piece || (await countTokens(piece.text)) <= most
  }
  const pieces: Piece[] = []
  for (let cursor = start; cursor < limit;) {
    const end = await findTokenLimitedEnd(text, cursor, limit, (to) => fits(cursor, to, maxTokens))
    const piece = trimToChunk(text, cursor, end)
    if (piece) pieces.push(piece)
    if (end >= limit) break
    let next = end
    if (piece && overlapTokens > 0) {
      const start = await findFirst(piece.start, piece.end, (from) => fits(from, piece.end, overlapTokens))
      next = besideWord(text, besideCharacter(text, start, cursor), end)
    }
    cursor = next > cursor ? next : end
  }
  return pieces
}

async function findTokenLimitedEnd(
  text: string,
  start: number,
  limit: number,
  fitsTo: (end: number) => Promise<boolean>,
): Promise<number> {
  if (await fitsTo(limit)) return limit
  const tooFar = await findFirst(start + 1, limit, async (end) => !(await fitsTo(end)))
  const hardEnd = besideCharacter(text, Math.max(start + 1, tooFar - 1), start)
  const leastStart = start + Math.max(1, Math.floor((hardEnd - start) * BOUNDARY_MIN_RATIO))
  for (const boundary of PREFERRED_BOUNDARIES) {
    const at = text.lastIndexOf(boundary, hardEnd - boundary.length)
    if (at >= leastStart) return at + boundary.length
  }
  return hardEnd
}

/** The first position from which on it holds. */
async function findFirst(from: number, to: number, holds: (at: number) => Promise<boolean>): Promise<number> {
  let [low, high] = [from, to]
  while (low < high) {
    const middle = (low + high) >> 1
    if (await holds(middle)) high = middle
    else low = middle + 1
  }
  return low
}

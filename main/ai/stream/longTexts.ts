import type { ChatChunk } from '@shared/ai/chat'

/**
 * To copy a text of 10 MB holds up every window for longer than a frame. So a chunk that holds such a text is taken apart:
 * it keeps the beginning, and what follows is copied by itself, piece by piece.
 */
export type ChunkPiece = ChatChunk | MoreText

/** Goes on with the text that stands at this place of the chunk before. */
interface MoreText {
  place: string[]
  text: string
}

/** In characters. */
const LONGEST_PIECE = 2 ** 18
/** How deep in a chunk long texts are looked for; the contents of MCP servers have theirs in the fourth. */
const MOST_LEVELS = 5

export function takeApart(chunk: ChatChunk): ChunkPiece[] {
  const following: MoreText[] = []
  const shorten = (value: unknown, place: string[]): unknown => {
    if (typeof value === 'string') {
      for (let at = LONGEST_PIECE; at < value.length; at += LONGEST_PIECE) {
        following.push({ place, text: value.slice(at, at + LONGEST_PIECE) })
      }
      return value.slice(0, LONGEST_PIECE)
    }
    if (typeof value !== 'object' || !value || ArrayBuffer.isView(value) || place.length === MOST_LEVELS) {
      return value
    }
    const members = Object.entries(value)
    const shortened = members.map(([name, member]) => [name, shorten(member, [...place, name])] as const)
    const changed = shortened.filter(([, member], index) => member !== members[index]![1])
    if (changed.length === 0) return value
    return Object.assign(Array.isArray(value) ? [...value] : { ...value }, Object.fromEntries(changed))
  }
  return [shorten(chunk, []) as ChatChunk, ...following]
}

export function* putTogether(pieces: Iterable<ChunkPiece>): Generator<ChatChunk> {
  let chunk: ChatChunk | undefined
  for (const piece of pieces) {
    if ('place' in piece) {
      goOn(chunk, piece)
      continue
    }
    if (chunk) yield chunk
    chunk = piece
  }
  if (chunk) yield chunk
}

function goOn(chunk: unknown, { place, text }: MoreText): void {
  const members = (value: unknown) => value as Record<string, unknown>
  const holder = place.slice(0, -1).reduce((value, name) => members(value)[name], chunk)
  members(holder)[place.at(-1)!] += text
}

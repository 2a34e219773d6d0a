import type { MessageGroup } from './groups'
import type { PartsByMessageId } from './types'

const LETTERS_A_LINE = 92
const LINE_HEIGHT = 26
/** A line of buttons, and room between messages. */
const AROUND = 56

const guesses = new WeakMap<MessageGroup, number>()

/** How high a group will be that was never drawn, by the length of its texts. */
export function guessGroupHeight(group: MessageGroup, parts: PartsByMessageId): number {
  const known = guesses.get(group)
  if (known !== undefined) return known
  const height = group[1].reduce((sum, { id }) => sum + AROUND + LINE_HEIGHT * countLines(parts[id]), 0)
  guesses.set(group, height)
  return height
}

function countLines(parts: PartsByMessageId[string] = []): number {
  const lines = parts.map((part) => (part.type === 'text' ? Math.ceil(part.text.length / LETTERS_A_LINE) : 1))
  return lines.reduce((sum, count) => sum + count, 0)
}

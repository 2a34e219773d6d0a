/** How much of another conversation goes into a message. */
const MOST_CHARACTERS = 8000
const MOST_CHARACTERS_A_MESSAGE = 2000

export interface TranscriptEntry {
  role: string
  text: string
}

interface Transcript {
  name: string
  entityType: 'topic' | 'session'
  /** Oldest first. */
  entries: readonly TranscriptEntry[]
  /** Tags and note included. */
  room?: number
}

/** The end of a conversation as a model reads it, however long it is. */
export function buildEntityReferencePromptText({
  name,
  entityType,
  entries,
  room = MOST_CHARACTERS,
}: Transcript): string {
  const said = entries.filter(({ role, text }) => (role === 'user' || role === 'assistant') && text.trim())
  const begin = `<referenced-conversation type="${entityType}" name="${name.replaceAll('"', "'")}">`
  const end = '\n</referenced-conversation>'
  const note = (count: number) => `\n[showing the ${count} most recent of ${said.length} messages]\n`
  const total = Math.min(room, MOST_CHARACTERS) - begin.length - end.length - note(said.length).length
  const longest = Math.max(0, Math.min(total, MOST_CHARACTERS_A_MESSAGE))

  const blocks: string[] = []
  let used = 0
  for (const { role, text } of said.toReversed()) {
    const head = `[${role}]\n`
    const most = longest - head.length - 1
    const block = head + (text.length > most ? `${text.slice(0, Math.max(0, most))}…` : text)
    if (blocks.length > 0 && used + block.length > total) break
    blocks.unshift(block)
    used += block.length + 2
  }
  const isCut = blocks.length < said.length
  return `${begin}${isCut ? note(blocks.length) : '\n'}${blocks.join('\n\n') || '[empty]'}${end}`
}

import { isRecord } from '@shared/utils/isRecord'

const OPENING = '<think>'
const CLOSING = '</think>'

type Said = { thought: string; text: string }

/**
 * Many servers leave the thoughts of a model in its answer: "<think>…</think>" at the very beginning. Anywhere else the tag
 * is a word of the answer.
 */
export class ThoughtTags {
  private place: 'beginning' | 'thought' | 'gap' | 'answer' = 'beginning'
  private waiting = ''

  get isPast(): boolean {
    return this.place === 'answer'
  }

  /** What is settled of the next portion; `isLast` settles all of it. */
  read(portion: string, isLast = false): Said {
    const said: Said = { thought: '', text: '' }
    this.waiting += portion
    if (this.place === 'beginning') {
      const text = this.waiting.trimStart()
      if (text.startsWith(OPENING)) {
        this.place = 'thought'
        this.waiting = text.slice(OPENING.length).trimStart()
      } else if (isLast || !OPENING.startsWith(text)) this.place = 'answer'
    }
    if (this.place === 'thought') {
      const end = this.waiting.indexOf(CLOSING)
      said.thought = this.take(end >= 0 ? end : isLast ? this.waiting.length : this.settledLength())
      if (end >= 0) {
        this.place = 'gap'
        this.waiting = this.waiting.slice(CLOSING.length)
      }
    }
    if (this.place === 'gap') {
      this.waiting = this.waiting.trimStart()
      if (this.waiting) this.place = 'answer'
    }
    if (this.place === 'answer') said.text = this.take(this.waiting.length)
    return said
  }

  /** The end may be the beginning of the closing tag. */
  private settledLength(): number {
    const { waiting } = this
    const held = Array.from(CLOSING, (_, length) => length).findLast((length) =>
      waiting.endsWith(CLOSING.slice(0, length)),
    )
    return waiting.length - (held ?? 0)
  }

  private take(length: number): string {
    const taken = this.waiting.slice(0, length)
    this.waiting = this.waiting.slice(length)
    return taken
  }
}

/** Puts the thoughts of a message, or of a piece of one, where the SDK looks for them. */
export function putThoughtsApart(
  message: Record<string, unknown>,
  tags = new ThoughtTags(),
  isLast = true,
): Record<string, unknown> {
  const { content, ...others } = message
  if (typeof content !== 'string' && !isLast) return message
  const { thought, text } = tags.read(typeof content === 'string' ? content : '', isLast)
  if (text === content && !thought) return message
  return { ...others, ...(thought && { reasoning_content: thought }), content: text }
}

export function putThoughtsOfAnswerApart(answer: Record<string, unknown>): Record<string, unknown> {
  const { choices } = answer
  if (!Array.isArray(choices)) return answer
  return {
    ...answer,
    choices: choices.map((choice: unknown) =>
      isRecord(choice) && isRecord(choice['message'])
        ? { ...choice, message: putThoughtsApart(choice['message']) }
        : choice,
    ),
  }
}

import { z } from 'zod'

import { type Content, type Refusal, RefusalError } from './answer.ts'

/** How one kind of service speaks. Each stands in a file of its own in `dialects/`. */
export interface Dialect {
  /** The end of the address, after the API's version. */
  address: RegExp
  /** The key that came with the request. */
  key(request: WireRequest): string | undefined
  /** Checks the request as the service does, and throws a `RefusalError` with the service's reasons. */
  read(request: WireRequest): Call
  /** The answer in one piece. */
  whole(content: Content, call: Call): unknown
  /** The answer as a stream; the first frame comes before the first piece. */
  stream(content: Content, call: Call): Iterable<Frame>
  streamType: string
  error(refusal: Refusal, message: string): unknown
  /** An error after the stream began. */
  errorFrame(message: string): string
}

export interface WireRequest {
  path: string
  query: Record<string, string>
  headers: Record<string, string>
  // A request is whatever the client sent; the schemas below check it.
  body: unknown
}

export interface Call {
  model: string
  isStreamed: boolean
  /** The stream ends with the usage. */
  wantsUsage?: boolean
  /** What was said last: by the user, or by a tool. */
  prompt: string
  isToolAnswer: boolean
  tools: string[]
  /** Whether the service is asked to search the web. Absent: it does so unasked. */
  canSearch?: boolean
  /** Stands under the thoughts of the answer. */
  signature?: string
  /** Over chat completions: where the service puts its thoughts. */
  thoughtsIn?: ThoughtsIn
}

/**
 * - reasoning_details: there, with a signature, and in `reasoning` as well
 * - parts: in a list of parts, which then is the content
 * - tags: at the beginning of the text
 */
export type ThoughtsIn = 'reasoning_content' | 'reasoning' | 'reasoning_details' | 'parts' | 'tags'

export interface Frame {
  data: string
  /** Carries a piece of the answer: the pace holds between these. */
  isPiece?: boolean
}

export function check<T>(schema: z.ZodType<T>, body: unknown): T {
  const result = schema.safeParse(body)
  if (result.success) return result.data
  const issue = result.error.issues[0]!
  throw bad(`${issue.path.join('.') || 'body'}: ${issue.message}`)
}

export const bad = (message: string): RefusalError => new RefusalError({ status: 400, message })

export const event = (data: unknown, name?: string): string =>
  `${name ? `event: ${name}\n` : ''}data: ${typeof data === 'string' ? data : JSON.stringify(data)}\n\n`

export const bearer = ({ headers }: WireRequest): string | undefined =>
  /^Bearer\s+(.+)$/i.exec(headers['authorization'] ?? '')?.[1]

export const seconds = (): number => Math.floor(Date.now() / 1000)

let lastId = 0
export const newId = (prefix: string): string => `${prefix}${(lastId += 1).toString().padStart(8, '0')}`

/** The arguments of a tool call arrive in pieces as well. */
export const halves = (text: string): string[] => {
  const middle = Math.ceil(text.length / 2)
  return [text.slice(0, middle), text.slice(middle)].filter(Boolean)
}

/** The texts of a message's content, which is a text or a list of parts. */
export const textOf = (content: unknown): string => {
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return ''
  return content
    .map((part: { text?: unknown; content?: unknown; output?: unknown }) =>
      typeof part.text === 'string' ? part.text : textOf(part.content ?? part.output),
    )
    .filter(Boolean)
    .join('\n')
}

export const without = (ids: string[], others: string[]): string[] => ids.filter((id) => !others.includes(id))

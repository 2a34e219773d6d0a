import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { loggerService } from '../../../core/logger'
import { putThoughtsApart, ThoughtTags } from './thoughtTags'

const logger = loggerService.withContext('EventStream')

/**
 * Answers over chat completions, as services really send them: with pings, empty events and keep-alives between the
 * pieces, numbers as texts, thoughts in the text, words after the end, and sometimes without the reason why they end. The
 * SDK takes one odd piece for the failure of the whole answer.
 */
export function tidyChatCompletions(response: Response): Response {
  const isEvents = response.headers.get('content-type')?.includes('text/event-stream')
  if (!response.ok || !response.body || !isEvents) return response
  return new Response(response.body.pipeThrough(createTidyStream()), response)
}

/** Some servers answer in one piece although they were asked for many; others only call their pieces JSON. */
export async function toEventStream(response: Response): Promise<Response> {
  const headers = { 'content-type': 'text/event-stream' }
  const text = await response.text()
  const answer = parseJSON(text)
  if (!isRecord(answer)) return new Response(text, { headers })
  const { choices = [], ...others } = answer
  const pieces = (choices as Record<string, unknown>[]).map(({ message, ...choice }) => {
    const { tool_calls: calls, ...said } = isRecord(message) ? message : {}
    const tool_calls = Array.isArray(calls)
      ? calls.map((call: object, index) => ({ index, ...call }))
      : undefined
    return { ...choice, delta: { ...said, tool_calls } }
  })
  const events = `data: ${JSON.stringify({ ...others, choices: pieces })}\n\ndata: [DONE]\n\n`
  return new Response(events, { headers })
}

function createTidyStream(): TransformStream<Uint8Array, Uint8Array> {
  const decoder = new TextDecoder()
  const encoder = new TextEncoder()
  const tags = new ThoughtTags()
  let rest = ''
  let odd: string | undefined
  let hasPieces = false
  /** The last few pieces: in one of them stands why the answer ends. */
  const recent: string[] = []
  let isOver = false

  const tidy = (event: string): string => {
    const data = dataOf(event)
    if (isOver || data === undefined) return ''
    isOver = data.trim() === '[DONE]'
    if (isOver) return `${endFor(recent.join(''))}data: ${data}\n\n`
    const piece = tidyPiece(data)
    if (piece === undefined) {
      logger.debug('An odd piece of an answer is left out', { length: data.length })
      odd ||= data.trim()
      return ''
    }
    hasPieces = true
    recent.push(piece)
    if (recent.length > RECENT) recent.shift()
    return `data: ${tags.isPast ? piece : putThoughtsOfPieceApart(piece, tags)}\n\n`
  }

  return new TransformStream({
    transform(bytes, controller) {
      const events = (rest + decoder.decode(bytes, { stream: true })).split(/\r?\n\r?\n/)
      rest = events.pop()!
      const text = events.map(tidy).join('')
      if (text) controller.enqueue(encoder.encode(text))
    },
    flush(controller) {
      // What is cut off in its middle is no piece, but some services end their last one without an empty line.
      const text = tidy(rest + decoder.decode())
      if (text) controller.enqueue(encoder.encode(text))
      // Nothing else came: then this is what the service has to say.
      if (hasPieces || !odd) return
      const error = { error: { message: odd.slice(0, MAX_MESSAGE) } }
      controller.enqueue(encoder.encode(`data: ${JSON.stringify(error)}\n\n`))
    },
  })
}

const RECENT = 4

/** For services that say that they are done, and not why. */
function endFor(pieces: string): string {
  if (!pieces || /"finish_reason"\s*:\s*"\w|"error"\s*:/.test(pieces)) return ''
  const finish_reason = pieces.includes('"tool_calls"') ? 'tool_calls' : 'stop'
  return `data: ${JSON.stringify({ choices: [{ index: 0, delta: {}, finish_reason }] })}\n\n`
}

function putThoughtsOfPieceApart(data: string, tags: ThoughtTags): string {
  const piece = parseJSON(data)
  const [choice, ...others] =
    isRecord(piece) && Array.isArray(piece['choices']) ? (piece['choices'] as unknown[]) : []
  if (!isRecord(choice) || !isRecord(choice['delta'])) return data
  const isLast = Boolean(choice['finish_reason'])
  const delta = putThoughtsApart(choice['delta'], tags, isLast)
  return delta === choice['delta']
    ? data
    : JSON.stringify({ ...(piece as object), choices: [{ ...choice, delta }, ...others] })
}

const MAX_MESSAGE = 1000

/** Nothing for comments and for events that only have a name. */
export function dataOf(event: string): string | undefined {
  if (event.startsWith('data:') && !event.includes('\n')) return event.slice(5).trimStart()
  const lines = event.split(/\r?\n/).filter((line) => line.startsWith('data:'))
  return lines.length > 0 ? lines.map((line) => line.slice(5).trimStart()).join('\n') : undefined
}

const COUNT_AS_TEXT = /_tokens"\s*:\s*"/
const ODD = new RegExp(`${COUNT_AS_TEXT.source}|"error"\\s*:\\s*null`)

/** Nothing for what is no piece of an answer. */
function tidyPiece(data: string): string | undefined {
  // Nearly all are as they should be, and need not be read twice.
  if (/^\{.*"choices"\s*:\s*\[/s.test(data) && !ODD.test(data)) return data
  let piece: unknown
  try {
    piece = JSON.parse(data)
  } catch {
    return undefined
  }
  if (!isRecord(piece)) return undefined
  const { error, choices, usage, ...others } = piece
  if (error) return data
  if (!Array.isArray(choices) && !isRecord(usage)) return undefined
  return JSON.stringify({
    ...others,
    choices: Array.isArray(choices) ? choices : [],
    ...(isRecord(usage) && { usage: withNumbers(usage) }),
  })
}

/** The same for an answer in one piece. */
export function tidyCounts(text: string): string {
  const answer = COUNT_AS_TEXT.test(text) ? parseJSON(text) : undefined
  if (!isRecord(answer) || !isRecord(answer['usage'])) return text
  return JSON.stringify({ ...answer, usage: withNumbers(answer['usage']) })
}

/** {"prompt_tokens": "12"} → {"prompt_tokens": 12}, as deep as it goes. */
function withNumbers(usage: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(usage).map(([name, value]) => {
      if (isRecord(value)) return [name, withNumbers(value)]
      const isNumber = typeof value === 'string' && value.trim() !== '' && Number.isFinite(Number(value))
      return [name, isNumber ? Number(value) : value]
    }),
  )
}

/**
 * What the server answers to one request, in words that hold for every service. All of it is optional; a text
 * alone may stand for an answer.
 */
export interface Answer {
  /** A text is sent word by word, a list piece by piece as it stands. */
  text?: string | string[]
  reasoning?: string | string[]
  /** Over chat completions a text as input is sent as it stands, whether it is JSON or not. */
  toolCalls?: { name: string; input: unknown; id?: string }[]
  /** The pages that the service has found by itself: nothing unless it is asked to search, but for Perplexity, which always does. */
  sources?: { url: string; title: string }[]
  finish?: 'stop' | 'length' | 'content-filter'
  usage?: Partial<Usage>

  /** Milliseconds before the first byte. */
  delay?: number
  /** Milliseconds between two pieces; 0.5 makes 2,000 a second. */
  pace?: number
  /** After so many pieces the answer stands still until the promise resolves, however long the reader takes. */
  hold?: { after: number; until: Promise<unknown> }
  /** Nothing ever comes, not even headers. */
  silent?: boolean
  /** The service refuses the request. */
  refuse?: Refusal
  /** The answer ends early, after so many pieces (0 when absent). */
  breakOff?: { after?: number; by: BreakOff }
  /** The bytes arrive in chunks of this size, whatever they cut in two. */
  chunkSize?: number
}

/**
 * - character, event: the connection is cut inside a character of several bytes, or inside an event
 * - close: the connection is cut between two events
 * - end: nothing more comes, and the connection ends as after a whole answer
 * - error: the service sends its own error event, then ends
 * - silence: the connection stays open and nothing more comes
 */
export type BreakOff = 'character' | 'event' | 'close' | 'end' | 'error' | 'silence'

export interface Refusal {
  status: number
  message?: string
  headers?: Record<string, string>
}

export interface Usage {
  inputTokens: number
  outputTokens: number
  reasoningTokens: number
  cachedTokens: number
  /** In the service's currency; only some tell it, and only over chat completions. */
  cost?: number
}

/** An answer with everything settled, ready to be put into a service's own words. */
export interface Content {
  reasoning: string[]
  text: string[]
  toolCalls: { id: string; name: string; input: unknown }[]
  sources?: Answer['sources']
  finish: 'stop' | 'length' | 'content-filter' | 'tool-calls'
  usage: Usage
}

let lastCall = 0

export function settle(answer: Answer, prompt: string): Content {
  const reasoning = pieces(answer.reasoning)
  const text = pieces(answer.text)
  const toolCalls = (answer.toolCalls ?? []).map((call) => ({
    ...call,
    id: call.id ?? `call_${(lastCall += 1)}`,
  }))
  const reasoningTokens = reasoning.length
  return {
    reasoning,
    text,
    toolCalls,
    sources: answer.sources,
    finish: answer.finish ?? (toolCalls.length ? 'tool-calls' : 'stop'),
    usage: {
      inputTokens: pieces(prompt).length,
      outputTokens: reasoningTokens + text.length + toolCalls.length * 10,
      reasoningTokens,
      cachedTokens: 0,
      ...answer.usage,
    },
  }
}

/** Words with the blanks that follow them. Joined again they are the text. */
const pieces = (text: string | string[] = []): string[] =>
  typeof text === 'string' ? (text.match(/\s*\S+\s*/g) ?? (text ? [text] : [])) : text

/** The service says no. Thrown by whatever checks a request. */
export class RefusalError extends Error {
  readonly refusal: Refusal

  constructor(refusal: Refusal) {
    super(refusal.message)
    this.refusal = refusal
  }
}

const REASONS: Record<number, string> = {
  400: 'The request is not valid',
  401: 'Incorrect API key provided',
  403: 'The key may not use this model',
  404: 'The model does not exist',
  429: 'Rate limit reached, please try again later',
  500: 'The server had an error while processing your request',
  503: 'The engine is currently overloaded',
  524: 'A timeout occurred',
}

export const reasonOf = ({ status, message }: Refusal): string => message ?? REASONS[status] ?? 'Refused'

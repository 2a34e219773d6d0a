import { type FailureKind, getFailureTextKey, kindOf } from '@shared/errors/failureKinds'

import { fieldsOf } from './fieldsOf'

/** The abort of a request that somebody no longer wanted; views stay silent about it. */
export function isAbortError(failure: unknown): boolean {
  const { name, message } = fieldsOf(failure)
  if (name === 'TimeoutError') return false
  return (
    message === 'Request was aborted.' ||
    name === 'AbortError' ||
    (typeof message === 'string' && message.includes('signal is aborted without reason')) ||
    // Aborted in the main process.
    fieldsOf(fieldsOf(failure)['data'])['name'] === 'AbortError'
  )
}

const includesOne =
  (...words: string[]) =>
  (text: string): boolean =>
    words.some((word) => text.toLowerCase().includes(word))

export const isQuotaErrorMessage = includesOne(
  'quota',
  'insufficient_balance',
  'insufficient balance',
  'insufficient_credit',
  'insufficient credit',
  'billing',
  'payment',
)

const mentionsMcp = includesOne(
  'mcp server',
  'mcp connection',
  'mcp error',
  'mcp timeout',
  'mcp transport',
  'mcp client',
  'mcp_',
)
export const isMcpErrorMessage = (text: string): boolean =>
  mentionsMcp(text) || /^(?:mcp:|\[mcp\])/i.test(text)

const MAX_DEPTH = 3

/** Everything that a failure and its causes say, for looking at the words. */
export function collectErrorText(failure: unknown, depth = 0): string {
  if (!failure || depth > MAX_DEPTH) return ''
  if (typeof failure === 'string') return failure
  if (typeof failure !== 'object') return ''
  const pieces: string[] = []
  try {
    const { message, responseBody, data, cause, lastError } = failure as Record<string, unknown>
    if (typeof message === 'string') pieces.push(message)
    if (typeof responseBody === 'string') pieces.push(responseBody)
    if (data !== undefined && data !== null)
      pieces.push(typeof data === 'string' ? data : JSON.stringify(data))
    pieces.push(collectErrorText(cause, depth + 1), collectErrorText(lastError, depth + 1))
  } catch {
    // What was read so far has to do.
  }
  return pieces.filter(Boolean).join(' ')
}

/** Kinds of failures that call for the same remedies. */
export type ErrorCategory =
  | Extract<
      FailureKind,
      | 'disk_full'
      | 'quota'
      | 'rate_limit'
      | 'auth'
      | 'model_not_found'
      | 'context_too_long'
      | 'mcp'
      | 'interrupted'
      | 'network'
      | 'server'
    >
  | 'unknown'

/**
 * For failures in the words of a service, and for those of older messages. The first that fits; a service that is
 * out of credit often calls it too many requests.
 */
const categories: [ErrorCategory, (text: string) => boolean][] = [
  ['disk_full', includesOne('database or disk is full', 'no space left on device')],
  ['quota', isQuotaErrorMessage],
  ['rate_limit', (text) => /rate.?limit|too many requests|\b429\b/i.test(text)],
  ['auth', (text) => /unauthori[sz]ed|authenticat|api.?key|\b40[13]\b/i.test(text)],
  [
    'context_too_long',
    (text) =>
      /context.{0,10}(?:length|window)|maximum context|too many tokens|prompt is too long/i.test(text),
  ],
  ['model_not_found', (text) => /model.{0,60}(?:not (?:found|exist|supported)|does not exist)/i.test(text)],
  ['mcp', isMcpErrorMessage],
  [
    // The connection broke, or something between answered with a page of its own.
    'interrupted',
    (text) =>
      /process successful response|invalid json response|terminated|without a finish (?:reason|chunk)/i.test(
        text,
      ),
  ],
  [
    'network',
    (text) =>
      /fetch failed|network|time.?out|timed out|econn|enotfound|etimedout|socket|dns/i.test(text) ||
      /cannot connect|other side closed/i.test(text),
  ],
  [
    'server',
    (text) => /server.?error|server had an error|overloaded|unavailable|bad gateway|\b5\d\d\b/i.test(text),
  ],
]

/** What these can mean, whatever else is written in the answer; of two the words decide, else it is the last. */
const statusCategories: Record<number, ErrorCategory[]> = {
  401: ['auth'],
  402: ['quota'],
  403: ['quota', 'auth'],
  429: ['quota', 'rate_limit'],
}
/** Of any status from 500 on: the service was reached, even if a "Gateway Time-out" sounds like the network. */
const serverCategories: ErrorCategory[] = [
  'quota',
  'rate_limit',
  'context_too_long',
  'model_not_found',
  'server',
]

/** Where the settings of the service help. */
const KIN: Partial<Record<FailureKind, ErrorCategory>> = {
  unreachable: 'network',
  too_slow: 'network',
  untrusted_certificate: 'auth',
  no_https: 'auth',
  signed_out: 'auth',
  provider_address_missing: 'auth',
  provider_key_missing: 'auth',
  provider_key_unsendable: 'auth',
  provider_setting_missing: 'auth',
  vertex_account_missing: 'auth',
}

/** What kind of trouble it is, and the key of the text that says what to do. */
export function classifyError(error: Failure): { category: ErrorCategory; i18nKey: string } {
  const kind = kindOf(error)
  const category = !kind || kind === 'service' ? classifyWords(error) : (KIN[kind] ?? asCategory(kind))
  // The key is right, mostly, but not for everything.
  const isDenied = category === 'auth' && Number(statusOf(error)) === 403
  const textKey = isDenied ? 'error.http.403' : `error.diagnosis.${category}`
  return { category, i18nKey: getFailureTextKey(kind) ?? textKey }
}

const asCategory = (kind: FailureKind): ErrorCategory =>
  categories.find(([category]) => category === kind)?.[0] ?? 'unknown'

/** After several attempts the last one has it. */
const statusOf = (error: Failure): unknown => error.statusCode ?? fieldsOf(error.lastError)['statusCode']

function classifyWords(error: Failure): ErrorCategory {
  const status = statusOf(error)
  const text = [status, collectErrorText(error), error.name].filter(Boolean).join(' ')
  const possible = Number(status) >= 500 ? serverCategories : statusCategories[Number(status)]
  return (
    categories.find(([name, fits]) => (possible?.includes(name) ?? true) && fits(text))?.[0] ??
    possible?.at(-1) ??
    'unknown'
  )
}

interface Failure {
  kind?: FailureKind
  name?: string | null
  message?: string | null
  statusCode?: unknown
  lastError?: unknown
}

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
      | 'refused'
      | 'picture'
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
  // Free accounts are told of plans and billing when they only have to wait, or to ask for less at once.
  ['context_too_long', includesOne('request too large')],
  ['rate_limit', (text) => /(?:try again|retry) (?:in|after) \d/i.test(text) && !/limit: 0\b/.test(text)],
  [
    'quota',
    (text) =>
      isQuotaErrorMessage(text) ||
      /purchase (?:more )?credits|balance is insufficient|overdue balance|usage limit|余额不足|额度不足/i.test(
        text,
      ),
  ],
  ['rate_limit', (text) => /rate.?limit|too many requests|\b429\b/i.test(text)],
  [
    'refused',
    (text) =>
      /safety system|(?:usage|content|content management) policy|moderation_blocked|content_filter/i.test(
        text,
      ) || /inappropriate content|敏感内容/i.test(text),
  ],
  [
    'picture',
    (text) =>
      /image_url|image (?:input|data|exceeds|dimensions)|(?:unsupported|process|input) image/i.test(text) ||
      /unsupported mime type: image/i.test(text),
  ],
  ['auth', (text) => /unauthori[sz]ed|authenticat|api.?key|\b40[13]\b/i.test(text)],
  [
    'context_too_long',
    (text) =>
      /context.{0,10}(?:length|window|size)|maximum context|too many tokens|(?:prompt|input) is too long/i.test(
        text,
      ) || /maximum (?:number of tokens|prompt length)|model token limit|range of input length/i.test(text),
  ],
  [
    'model_not_found',
    (text) =>
      /model.{0,60}(?:not (?:found|exist|supported)|does not exist|has been (?:deprecated|decommissioned))/i.test(
        text,
      ) ||
      /^(?:404 )?model: |model_not_found|no endpoints found for|(?:invalid|not a valid) model|模型不存在/i.test(
        text,
      ),
  ],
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
  // A proxy or the network itself wants a sign-in first.
  407: ['network'],
  429: ['context_too_long', 'quota', 'rate_limit'],
  511: ['network'],
}
/** Of any status from 500 on: the service was reached, even if a "Gateway Time-out" sounds like the network. */
const serverCategories: ErrorCategory[] = [
  'quota',
  'rate_limit',
  'context_too_long',
  'model_not_found',
  'server',
]

/** Who has answered was reached, even if the answer is about a "timeout". */
const answered = categories.map(([name]) => name).filter((name) => name !== 'network')

/** Where the settings of the service help. */
const KIN: Partial<Record<FailureKind, ErrorCategory>> = {
  unreachable: 'network',
  too_slow: 'network',
  untrusted_certificate: 'auth',
  no_https: 'auth',
  web_page: 'auth',
  signed_out: 'auth',
  provider_disabled: 'auth',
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
  const possible = statusCategories[Number(status)] ?? (Number(status) >= 500 ? serverCategories : undefined)
  return findCategory(text, possible ?? (status ? answered : undefined)) ?? possible?.at(-1) ?? 'unknown'
}

const findCategory = (text: string, possible?: ErrorCategory[]): ErrorCategory | undefined =>
  categories.find(([name, fits]) => (possible?.includes(name) ?? true) && fits(text))?.[0]

/** Whether the words of a service say that there is nothing left to pay it with. */
export const isOutOfCredit = (text: string): boolean => findCategory(text) === 'quota'

interface Failure {
  kind?: FailureKind
  name?: string | null
  message?: string | null
  statusCode?: unknown
  lastError?: unknown
}

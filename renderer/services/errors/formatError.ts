import type { SerializedError } from '@shared/ai/serializedError'
import { getProviderLabelKey } from '@shared/data/provider/labels'
import { type FailureKind, getFailureTextKey } from '@shared/errors/failureKinds'
import { tryLenientSerialize } from '@shared/utils/safeSerialize'

import i18n from '@renderer/i18n'
import { labelled, withNote } from '@renderer/i18n/formats'

import { isSerializedAiSdkApiCallError } from './aiSdkErrors'
import { classifyError, collectErrorText, isOutOfCredit } from './classifyError'
import { findFacts, isFromService } from './failureFacts'
import { fieldsOf } from './fieldsOf'
import { safeToString } from './safeToString'

/** One text for people, for any failure. */
export function formatErrorMessage(failure: unknown): string {
  return (
    getQuotaErrorMessage(failure) ??
    getKnownMessage(failure) ??
    (formatValidationError(failure) || undefined) ??
    getHttpMessage(failure) ??
    getServiceMessage(failure) ??
    getServerMessage(failure) ??
    explainWords(formatErrorDetails(failure))
  )
}

/** "Could not rename the chat: the name is taken". Whole sentences follow as such: "Could not translate. The service is busy." */
export function formatErrorMessageWithPrefix(failure: unknown, prefix: string): string {
  const message = formatErrorMessage(failure)
  if (!message) return prefix
  const failed = prefix.trim().replace(/[:：.。]$/, '')
  if (message.includes('。')) return `${failed}。${message}`
  return /\.(?: |$)/.test(message) ? `${failed}. ${message}` : labelled(failed, message)
}

export function getQuotaErrorMessage(failure: unknown): string | undefined {
  if (!isFromService(failure) || !isOutOfCredit(collectErrorText(failure))) return undefined
  return i18n.t('error.diagnosis.quota')
}

/** What there is to say of its kind. */
export function getKnownMessage(failure: unknown): string | undefined {
  const facts = findFacts(failure)
  const key = getFailureTextKey(facts.kind)
  if (!key) return undefined
  const text = i18n.t(key, { provider: nameOfService(facts.providerId) })
  return isText(facts.path) ? withNote(text, facts.path) : text
}

const nameOfService = (id: unknown) =>
  isText(id) ? i18n.t(getProviderLabelKey(id), { defaultValue: id }) : undefined

/** What a schema found wrong, field by field; the fallback when the failure is another one. */
export function formatValidationError(failure: unknown, fallback = ''): string {
  const { issues, data, details } = fieldsOf(failure)
  const found = [issues, fieldsOf(data)['issues']].find(Array.isArray) as ValidationIssue[] | undefined
  const fieldErrors = fieldsOf(fieldsOf(details)['fieldErrors']) as Record<string, string[]>
  const texts = found
    ? found.map(({ path = [], message }) => describeIssue(path.join('.'), message))
    : Object.entries(fieldErrors).map(([field, messages]) =>
        describeIssue(field === '_root' ? '' : field, messages.join(', ')),
      )
  return texts.join('; ') || fallback
}

/** "Name is required" needs no field before it, be it called "newName". */
function describeIssue(field: string, message: string): string {
  const name = field
    .split(/\.|(?=[A-Z])/)
    .at(-1)!
    .toLowerCase()
  return message.toLowerCase().includes(name) ? message : labelled(field, message)
}

interface ValidationIssue {
  path?: PropertyKey[]
  message: string
}

/** The meaning of the status that a service answered with, and its own words. */
function getHttpMessage(failure: unknown): string | undefined {
  const { data, lastError, message } = fieldsOf(failure)
  // After several attempts the last one has the status, and the failure its words.
  const record = [data, failure, lastError, fieldsOf(data)['lastError']].find(
    (value) => fieldsOf(value)['statusCode'],
  )
  const { statusCode, message: ownWords = message } = fieldsOf(record)
  const { category, i18nKey } = classifyError(fieldsOf(record))
  const key =
    VAGUE.includes(Number(statusCode)) && category !== 'unknown'
      ? i18nKey
      : `error.http.${String(statusCode)}`
  if (!record || !i18n.exists(key)) return undefined
  return [i18n.t(key), isText(ownWords) && withoutAttempts(ownWords)].filter(Boolean).join(' ')
}

/** These leave open what is wrong; the words of the service often say it. */
const VAGUE = [400, 404, 413, 422, 429]

/** Of what was answered only words are left, such as "Search failed: HTTP 401" and some JSON. */
function getServiceMessage(failure: unknown): string | undefined {
  if (findFacts(failure).kind !== 'service') return undefined
  const words = formatErrorDetails(failure)
  const explained = explainWords(words)
  if (explained !== words) return explained
  const { category, i18nKey } = classifyError({ message: collectErrorText(failure) })
  // Who has answered was reached.
  return category === 'unknown' || category === 'network' ? undefined : i18n.t(i18nKey)
}

/** As our own HTTP services report failures. */
function getServerMessage(failure: unknown): string | undefined {
  const { message } = fieldsOf(fieldsOf(failure)['error'])
  return isText(message) ? message : undefined
}

// ---- failures of which nothing but a text is left ------------------------------------------------------------

/** "ENOENT: no such file, open '/a'", perhaps with words of ours before it. */
const SYSTEM_WORDS = /^(?:[^\n:]+: )?(E[A-Z]+): ([^\n]+?), \w+(?: '(.+?)'(?: -> '.+')?)?$/

/** What the model SDK and Node.js call a broken connection says nothing to anybody. */
const CONNECTION_WORDS: [words: RegExp, kind: FailureKind][] = [
  [/^(Failed to process successful response|Invalid JSON response|terminated(: |$))/, 'interrupted'],
  // The network works, but nobody is at home: mostly a service of one's own that was not started.
  [/^(Cannot connect to API: )?connect ECONNREFUSED|can't be reached \(ECONNREFUSED\)$/, 'unreachable'],
  [/can't be reached \((ECONNRESET|UND_ERR_SOCKET)\)$/, 'interrupted'],
  [
    /^(Cannot connect to API|(connect|getaddrinfo) E)|\bfetch failed$|can't be reached \(E[A-Z]+\)$/,
    'network',
  ],
  [/ answered with a web page$| returned invalid JSON from /, 'web_page'],
  [/^other side closed$/, 'interrupted'],
  [/aborted due to timeout$/, 'too_slow'],
  // So says the program that installs others.
  [/: error sending request: /, 'network'],
  // What reads the letters in pictures fetches each alphabet when it first needs it.
  [/^Tesseract could not get its languages/, 'network'],
]

function explainWords(message: string): string {
  const [, code, words, path] = SYSTEM_WORDS.exec(message) ?? []
  if (code) return getKnownMessage({ code, path }) ?? (path ? withNote(words!, path) : words!)
  return (
    getKnownMessage({ kind: CONNECTION_WORDS.find(([pattern]) => pattern.test(message))?.[1] }) ?? message
  )
}

// ---- details --------------------------------------------------------------------------------------------

const LEFT_OUT: ReadonlySet<string> = new Set(['headers', 'stack', 'request_id'])

/** The message of a failure, or all that is known of one without. */
export function formatErrorDetails(failure: unknown): string {
  const { message } = fieldsOf(failure)
  // Without a copy of the rest: what hangs on an error may be half the page.
  if (isText(message)) return withoutAttempts(message)
  const details = getErrorDetails(failure)
  if (!details) return ''
  const shown =
    typeof details === 'object'
      ? Object.fromEntries(Object.entries(details).filter(([name]) => !LEFT_OUT.has(name)))
      : details
  return `Error Details:\n${tryLenientSerialize(shown, 2).replaceAll(/^/gm, '  ')}`
}

/** What the service said, without the count of the attempts and the name of a class. */
export const withoutAttempts = (message: string): string =>
  message.replace(
    /^Failed after \d+ attempts(?:\. Last| with non-retryable) error: '?(?:\w*Error: )?(.*?)'?$/s,
    '$1',
  )

/** A plain copy of a failure, with the properties that errors hide. */
export function getErrorDetails(value: unknown, visited = new Set<unknown>()): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (visited.has(value)) return '[Circular]'
  visited.add(value)
  const copied = Object.getOwnPropertyNames(value).flatMap((name): [string, unknown][] => {
    try {
      const member = (value as Record<string, unknown>)[name]
      return typeof member === 'function' ? [] : [[name, getErrorDetails(member, visited)]]
    } catch {
      return [[name, '<Unable to access property>']]
    }
  })
  return Object.fromEntries(copied)
}

/** Everything about a failure of a model's service, a line each. */
export function formatAiSdkError(error: SerializedError): string {
  const line = (key: string, value: unknown) => labelled(i18n.t(`error.${key}`), String(value as string))
  const lines = [[error.name, error.message].filter(Boolean).join(': ')]
  if (error.cause) lines.push(line('cause', error.cause))
  if (isSerializedAiSdkApiCallError(error)) {
    const { statusCode, url, requestBodyValues, responseHeaders, responseBody, data } = error
    if (statusCode) lines.push(line('statusCode', statusCode))
    lines.push(line('requestUrl', url), line('requestBodyValues', safeToString(requestBodyValues)))
    if (responseHeaders) lines.push(line('responseHeaders', JSON.stringify(responseHeaders, null, 2)))
    if (responseBody) lines.push(line('responseBody', responseBody))
    if (data) lines.push(line('data', safeToString(data)))
  }
  return lines.join('\n').trimEnd()
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

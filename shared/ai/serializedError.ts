import { describeFailure, type FailureKind } from '../errors/failureKinds'
import { hideInAddresses } from '../utils/addressSecrets'
import { hideSecrets } from '../utils/hideSecrets'
import { isRecord } from '../utils/isRecord'
import { redactHeaders } from './redact'

/**
 * An error as plain data, shown by windows and stored with the message that it ended. Which optional fields are set
 * depends on the kind of error. API keys, cookies and the conversation's texts are removed.
 */
export interface SerializedError {
  name: string | null
  message: string | null
  stack: string | null
  /** The cause as text. Absent when the thrown value was no `Error`. */
  cause?: string | null
  /** Absent in messages that older versions stored. */
  kind?: FailureKind
  /** Path of the file that the error is about. */
  path?: string

  /**
   * URL of a failed request, without its keys. The fields below describe the request; its body comes without the
   * conversation's texts.
   */
  url?: string
  requestBodyValues?: unknown
  statusCode?: number | null
  statusText?: string | null
  responseBody?: string | null
  responseHeaders?: Record<string, string> | null
  isRetryable?: boolean
  data?: unknown

  /** Why a retry gave up, with `lastError` and `errors`. A failed repair of a tool call has `originalError`. */
  reason?: string
  lastError?: unknown
  errors?: unknown[]
  originalError?: SerializedError

  providerId?: unknown
  modelId?: unknown
  toolName?: unknown
  /** The kind, under the name that tool results and messages of older versions use. */
  i18nKey?: string
  [field: string]: unknown
}

export function serializeError(value: unknown): SerializedError {
  if (!(value instanceof Error)) return { name: null, message: hideSecrets(textOf(value)), stack: null }
  const { name, message, stack, cause } = value
  const record: SerializedError = {
    name: name ?? null,
    message: message === undefined ? null : hideSecrets(message),
    stack: stack === undefined ? null : hideSecrets(stack),
    cause: cause === undefined || cause === null ? null : hideSecrets(textOf(cause)),
    ...describeFailure(value),
  }
  for (const [field, convert] of Object.entries(FIELDS)) {
    if (!(field in value)) continue
    const converted = convert((value as unknown as Record<string, unknown>)[field])
    if (field !== 'i18nKey' || typeof converted === 'string') record[field] = converted
  }
  return record
}

/** Copies a value so that it fits into JSON; what JSON can't hold is left out or converted to text. */
export function toSerializable(value: unknown): unknown {
  return copy(value, (_name, member) => member)
}

type Convert = (value: unknown) => unknown

const asIs: Convert = (value) => value
const orNull: Convert = (value) => value ?? null
/** Copies a value without its secrets, also those in nested errors. */
const plain: Convert = (value) =>
  copy(value, (name, member) => {
    const clean = CLEANED_INSIDE.get(name)
    if (clean) return clean(member)
    return typeof member === 'string' ? hideSecrets(member) : member
  })
const list: Convert = (value) => (Array.isArray(value) ? value.map(plain) : plain(value))
const shortText: Convert = (value) => (value === undefined ? null : cut(hideSecrets(textOf(value))))
const said: Convert = (value) => outline(toSerializable(value))

const FIELDS: Record<string, Convert> = {
  url: (value) => hideInAddresses(value === undefined ? '' : textOf(value)),
  requestBodyValues: said,
  statusCode: orNull,
  responseBody: shortText,
  isRetryable: Boolean,
  data: plain,
  responseHeaders: (value) => maskedHeaders(value) ?? null,
  statusText: orNull,
  parameter: asIs,
  value: said,
  content: said,
  role: asIs,
  prompt: said,
  toolName: orNull,
  toolInput: (value) => (typeof value === 'string' ? cut(value) : plain(value)),
  text: (value) => (typeof value === 'string' ? cut(value) : orNull(value)),
  originalMessage: said,
  response: plain,
  usage: plain,
  finishReason: orNull,
  modelId: asIs,
  modelType: asIs,
  providerId: asIs,
  availableProviders: asIs,
  availableTools: orNull,
  reason: asIs,
  lastError: plain,
  errors: list,
  originalError: serializeError,
  functionality: asIs,
  provider: asIs,
  responses: plain,
  maxEmbeddingsPerCall: orNull,
  values: said,
  i18nKey: asIs,
}

const maskedHeaders: Convert = (value) => (isRecord(value) ? redactHeaders(value) : value)

const CLEANED_INSIDE = new Map<string, Convert>([
  ['url', (value) => (typeof value === 'string' ? hideInAddresses(value) : value)],
  ['requestBodyValues', outline],
  ['prompt', outline],
  ['values', outline],
  ['body', outline],
  ['responseBody', shortText],
  ['responseHeaders', maskedHeaders],
  ['headers', maskedHeaders],
])

const MAX_TEXT = 4000
const cut = (text: string): string => (text.length > MAX_TEXT ? `${text.slice(0, MAX_TEXT)}…` : text)

/** Fields of requests that hold the conversation, under the names of the different services. */
const SAID =
  /^(?:messages|input|contents?|prompt|system|system_?instruction|instructions|query|documents|text)$/i
const MAX_SETTING = 200

/** The settings of a request. Lists and long texts hold the conversation, so only their size stays. */
function outline(value: unknown): unknown {
  if (typeof value === 'string') return value.length > MAX_SETTING ? `[${value.length} characters]` : value
  if (Array.isArray(value)) return `[${value.length} items]`
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [
      name,
      SAID.test(name) && typeof member === 'string' ? `[${member.length} characters]` : outline(member),
    ]),
  )
}

function copy(value: unknown, clean: (name: string, member: unknown) => unknown): unknown {
  if (value === undefined || value === null) return null
  const seen = new Set<unknown>()
  try {
    const text = JSON.stringify(value, (name, member: unknown) => {
      if (typeof member === 'bigint') return member.toString()
      if (typeof member !== 'object' || member === null) return clean(name, member)
      if (seen.has(member)) return '[Circular]'
      seen.add(member)
      return clean(name, member)
    })
    return text === undefined ? textOf(value) : JSON.parse(text)
  } catch {
    // A getter or a toJSON that throws; the text is all there is.
    return textOf(value)
  }
}

function textOf(value: unknown): string {
  if (typeof value !== 'object' || value === null || value instanceof Error) return String(value)
  try {
    return JSON.stringify(value)
  } catch {
    // It has a circular reference.
    return Object.prototype.toString.call(value)
  }
}

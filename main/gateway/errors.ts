import { isRecord } from '@shared/utils/isRecord'
import { hideSecrets } from '@shared/utils/hideSecrets'

import type { SerializedError } from '@shared/ai/serializedError'
import { DataApiError } from '@shared/data/api/errors'
import { kindOf } from '@shared/errors/failureKinds'

import { loggerService } from '../core/logger'
import { isDev } from '../core/platform'

const logger = loggerService.withContext('ApiGateway')

/** Whose form a failure takes: each client knows the one of its own service. */
export type ErrorDialect = 'anthropic' | 'openai' | 'google' | 'rest'

/** A request that can't be served as it is, in words for whoever wrote it. */
export class RequestError extends Error {
  override readonly name = 'RequestError'

  constructor(
    readonly code: 'VALIDATION' | 'PARSE' | 'NOT_FOUND' | 'REFUSED',
    message: string,
    readonly status = { VALIDATION: 400, PARSE: 400, NOT_FOUND: 404, REFUSED: 403 }[code],
  ) {
    super(message)
  }
}

export const notFound = (): RequestError => new RequestError('NOT_FOUND', 'Not found')
export const malformed = (): RequestError => new RequestError('PARSE', 'Malformed request body')

/** A model could not answer. */
export class AnswerError extends Error {
  override readonly name = 'AnswerError'

  constructor(readonly failure: SerializedError) {
    super(failure.message ?? '')
  }
}

interface ErrorAnswer {
  status: number
  body: object
}

export function dialectForPath(path: string): ErrorDialect {
  if (path.startsWith('/v1/messages')) return 'anthropic'
  if (path.startsWith('/v1/chat') || path.startsWith('/v1/responses')) return 'openai'
  return path.startsWith('/v1beta') ? 'google' : 'rest'
}

/** What a client is told of any failure. Those that aren't its own mistake are logged. */
export function answerError(error: unknown, dialect: ErrorDialect): ErrorAnswer {
  const isExpected = error instanceof RequestError || error instanceof DataApiError
  if (!isExpected) logger.error('API gateway request error', describeFailure(error))
  return ANSWERS[dialect](error)
}

const ANSWERS: Record<ErrorDialect, (error: unknown) => ErrorAnswer> = {
  anthropic: transformAnthropicError,
  openai: transformOpenAiError,
  google: transformGoogleError,
  rest: transformRestError,
}

// ---- what is known of a failure -------------------------------------------------------------------------

interface Failure {
  status?: number
  message: string
  /** As the service behind the model calls it. */
  type?: string
  requestId?: string
}

/** Failures come as they were thrown, or as the streams of answers serialise them. */
function describeFailure(error: unknown): Failure {
  if (error instanceof AnswerError) return describeFailure(error.failure)
  if (!isRecord(error) && !(error instanceof Error)) return { message: '' }
  const value = error as Record<string, unknown>
  // After several tries the last one tells what was wrong, but for its words, which stand among those of the whole.
  if (value['statusCode'] === undefined && isRecord(value['lastError'])) {
    const last = describeFailure(value['lastError'])
    const words = textOf(value['message'])?.replace(/^Failed after .*? error: (?:\w+: )?/, '')
    return { ...last, message: last.message || hideSecrets(words ?? '') }
  }
  const nested = [value['error'], recordOf(value['data'])['error']].find(isRecord) ?? {}
  const message = textOf(nested['message']) ?? textOf(value['message']) ?? ''
  return {
    status:
      // Some call an account without credit too many requests, and clients would ask again and again.
      (nested['type'] === 'insufficient_quota' ? 402 : undefined) ??
      [value['status'], value['statusCode']].find(isErrorStatus) ??
      (CLIENTS_MISTAKES.test(String(value['name'])) ? 400 : undefined) ??
      (UNFINISHED_SETTINGS.test(String(kindOf(value))) ? 401 : undefined) ??
      // No answer came from the service at all.
      (value['isRetryable'] === true ? 503 : undefined),
    message: hideSecrets(message),
    type: textOf(nested['type']),
    requestId: textOf(value['request_id']),
  }
}

/** An address that can't be read, and what the model SDK refuses to send. Clients would ask again after a 500. */
const CLIENTS_MISTAKES =
  /^(?:URIError|AI_(?:Download|InvalidArgument|InvalidPrompt|UnsupportedFunctionality)Error)$/

/** Nor does it help to ask again before somebody has given the service its key or address. */
const UNFINISHED_SETTINGS = /^(?:provider_.*|vertex_account_missing|signed_out)$/

const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})
const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' && value ? value : undefined
const isErrorStatus = (value: unknown): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= 400 && value <= 599

const messageOf = ({ message, status = 500 }: Failure): string =>
  message || (status >= 500 ? 'Internal server error' : 'The request failed')

// ---- the forms ------------------------------------------------------------------------------------------

const ANTHROPIC_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  402: 'billing_error',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  500: 'api_error',
  504: 'timeout_error',
  529: 'overloaded_error',
}

function transformAnthropicError(error: unknown): ErrorAnswer {
  const failure = describeFailure(error)
  const { status = 500, type: given, requestId } = failure
  const usual = ANTHROPIC_TYPES[status] ?? (status < 500 ? 'invalid_request_error' : 'api_error')
  // A failure within a stream has a type and no status.
  const type = failure.status === undefined && given ? given : usual
  return {
    status,
    body: { type: 'error', error: { type, message: messageOf(failure), ...(requestId && { requestId }) } },
  }
}

const OPENAI_TYPES: Record<number, [type: string, code: string]> = {
  401: ['authentication_error', 'invalid_api_key'],
  403: ['forbidden_error', 'forbidden'],
  404: ['not_found_error', 'not_found'],
  429: ['rate_limit_error', 'rate_limit_exceeded'],
}
const OPENAI_CODES: Partial<Record<RequestError['code'], string>> = {
  VALIDATION: 'invalid_parameters',
  PARSE: 'parse_error',
}

function transformOpenAiError(error: unknown): ErrorAnswer {
  const failure = describeFailure(error)
  const { status = 500 } = failure
  const usual = status >= 500 ? ['server_error', 'internal_error'] : ['invalid_request_error', 'bad_request']
  const [type, code] = OPENAI_TYPES[status] ?? usual
  const ownCode =
    error instanceof RequestError
      ? OPENAI_CODES[error.code]
      : error instanceof DataApiError && error.code.toLowerCase()
  return { status, body: { error: { message: messageOf(failure), type, code: ownCode || code } } }
}

const GOOGLE_NAMES: Record<number, string> = {
  401: 'UNAUTHENTICATED',
  403: 'PERMISSION_DENIED',
  404: 'NOT_FOUND',
  429: 'RESOURCE_EXHAUSTED',
  503: 'UNAVAILABLE',
  504: 'DEADLINE_EXCEEDED',
}

function transformGoogleError(error: unknown): ErrorAnswer {
  const failure = describeFailure(error)
  const { status: code = 500 } = failure
  const status = GOOGLE_NAMES[code] ?? (code >= 500 ? 'INTERNAL' : 'INVALID_ARGUMENT')
  return { status: code, body: { error: { code, message: messageOf(failure), status } } }
}

const REST_ANSWERS: Record<RequestError['code'], { status?: number; code: string }> = {
  VALIDATION: { status: 422, code: 'VALIDATION_ERROR' },
  PARSE: { code: 'BAD_REQUEST' },
  NOT_FOUND: { code: 'NOT_FOUND' },
  REFUSED: { code: 'FORBIDDEN' },
}

function transformRestError(error: unknown): ErrorAnswer {
  const answer = (status: number, code: string, message: string, details?: unknown): ErrorAnswer => ({
    status,
    body: { error: { code, message, ...(details !== undefined && { details }) } },
  })
  if (error instanceof DataApiError) return answer(error.status, error.code, error.message, error.details)
  if (!(error instanceof RequestError)) {
    const message = (isDev && describeFailure(error).message) || 'Internal server error'
    return answer(500, 'INTERNAL_SERVER_ERROR', message)
  }
  const { status = error.status, code } = REST_ANSWERS[error.code]
  return answer(status, status === 401 ? 'UNAUTHORIZED' : code, error.message)
}

// ---- within a stream --------------------------------------------------------------------------------------

const streamInterrupted = { status: 504, message: 'The answer was interrupted before it was complete' }
/** The service fell silent, or the application ended the answer. */
export const streamInterruptedError = (): Error =>
  Object.assign(new Error(streamInterrupted.message), streamInterrupted)

export const errorBody = (error: unknown, dialect: ErrorDialect): object => ANSWERS[dialect](error).body

import { describeFailure } from '../../errors/failureKinds'

/**
 * Codes of `DataApiError`, the one kind of error that the data layer sends to windows. Compare `code`, never `status`:
 * several codes share one.
 */
export const ErrorCode = {
  BAD_REQUEST: 'BAD_REQUEST',
  UNAUTHORIZED: 'UNAUTHORIZED',
  NOT_FOUND: 'NOT_FOUND',
  METHOD_NOT_ALLOWED: 'METHOD_NOT_ALLOWED',
  CONFLICT: 'CONFLICT',
  VALIDATION_ERROR: 'VALIDATION_ERROR',
  RATE_LIMIT_EXCEEDED: 'RATE_LIMIT_EXCEEDED',
  PERMISSION_DENIED: 'PERMISSION_DENIED',
  INVALID_OPERATION: 'INVALID_OPERATION',
  INTERNAL_SERVER_ERROR: 'INTERNAL_SERVER_ERROR',
  DATABASE_ERROR: 'DATABASE_ERROR',
  SERVICE_UNAVAILABLE: 'SERVICE_UNAVAILABLE',
  TIMEOUT: 'TIMEOUT',
  MIGRATION_ERROR: 'MIGRATION_ERROR',
  RESOURCE_LOCKED: 'RESOURCE_LOCKED',
  CONCURRENT_MODIFICATION: 'CONCURRENT_MODIFICATION',
  DATA_INCONSISTENT: 'DATA_INCONSISTENT',
} as const
export type ErrorCode = (typeof ErrorCode)[keyof typeof ErrorCode]

export const ERROR_STATUS_MAP: Record<ErrorCode, number> = {
  BAD_REQUEST: 400,
  UNAUTHORIZED: 401,
  NOT_FOUND: 404,
  METHOD_NOT_ALLOWED: 405,
  CONFLICT: 409,
  VALIDATION_ERROR: 422,
  RATE_LIMIT_EXCEEDED: 429,
  PERMISSION_DENIED: 403,
  INVALID_OPERATION: 400,
  INTERNAL_SERVER_ERROR: 500,
  DATABASE_ERROR: 500,
  SERVICE_UNAVAILABLE: 503,
  TIMEOUT: 504,
  MIGRATION_ERROR: 500,
  RESOURCE_LOCKED: 423,
  CONCURRENT_MODIFICATION: 409,
  DATA_INCONSISTENT: 409,
}

export const RETRYABLE_ERROR_CODES: ReadonlySet<ErrorCode> = new Set<ErrorCode>([
  ErrorCode.RATE_LIMIT_EXCEEDED,
  ErrorCode.INTERNAL_SERVER_ERROR,
  ErrorCode.DATABASE_ERROR,
  ErrorCode.SERVICE_UNAVAILABLE,
  ErrorCode.TIMEOUT,
  ErrorCode.RESOURCE_LOCKED,
])

/** Depends on the code: each operation of `DataApiErrorFactory` says what it puts in. */
type ErrorDetails = Record<string, unknown>

/** The request during which an error arose. */
export interface RequestContext {
  requestId: string
  path: string
  method: string
  timestamp: number
}

export interface SerializedDataApiError {
  code: ErrorCode
  message: string
  status: number
  details?: ErrorDetails
  requestContext?: RequestContext
}

/** `message` is written for people: windows show it. */
export class DataApiError extends Error {
  override readonly name = 'DataApiError'

  constructor(
    readonly code: ErrorCode,
    message: string,
    readonly status: number,
    readonly details?: ErrorDetails,
    readonly requestContext?: RequestContext,
  ) {
    super(message)
  }

  static fromJSON(error: SerializedDataApiError): DataApiError {
    return new DataApiError(error.code, error.message, error.status, error.details, error.requestContext)
  }

  static fromError(
    error: Error,
    code: ErrorCode = ErrorCode.INTERNAL_SERVER_ERROR,
    requestContext?: RequestContext,
  ): DataApiError {
    const details = { originalError: error.message, context: error.name }
    return new DataApiError(code, error.message, ERROR_STATUS_MAP[code], details, requestContext)
  }

  get isRetryable(): boolean {
    return isRetryableErrorCode(this.code)
  }

  get isClientError(): boolean {
    return this.status >= 400 && this.status < 500
  }

  get isServerError(): boolean {
    return this.status >= 500 && this.status < 600
  }

  toJSON(): SerializedDataApiError {
    const { code, message, status, details, requestContext } = this
    return { code, message, status, details, requestContext }
  }
}

type FieldErrors = Record<string, string[]>

/** Resource names are singular ("Topic"); reasons are sentences that a window may show. */
export const DataApiErrorFactory = {
  create(
    code: ErrorCode,
    message: string,
    details?: ErrorDetails,
    requestContext?: RequestContext,
  ): DataApiError {
    return new DataApiError(code, message, ERROR_STATUS_MAP[code], details, requestContext)
  },

  /** Details: `resource`, `id`. */
  notFound(resource: string, id: string, requestContext?: RequestContext): DataApiError {
    return this.create(ErrorCode.NOT_FOUND, `${resource} '${id}' not found`, { resource, id }, requestContext)
  },

  /** Details: `fieldErrors`, keyed by dotted path, "_root" for what belongs to no single field. */
  validation(fieldErrors: FieldErrors, message?: string): DataApiError {
    const text = message ?? `Validation failed: ${Object.values(fieldErrors).flat().join('; ')}`
    return this.create(ErrorCode.VALIDATION_ERROR, text, { fieldErrors })
  },

  conflict(message: string, resource?: string): DataApiError {
    return this.create(ErrorCode.CONFLICT, message, resource === undefined ? undefined : { resource })
  },

  /** `operation` names what was attempted ("delete message group"). Details: `operation`, `reason`. */
  invalidOperation(operation: string, reason?: string): DataApiError {
    const message = reason === undefined ? `Cannot ${operation}` : `Cannot ${operation}: ${reason}`
    return this.create(ErrorCode.INVALID_OPERATION, message, { operation, reason })
  },

  resourceLocked(resource: string, id: string, lockedBy: string): DataApiError {
    const message = `${resource} '${id}' is locked by another operation: ${lockedBy}`
    return this.create(ErrorCode.RESOURCE_LOCKED, message, { resource, id, lockedBy })
  },

  dataInconsistent(resource: string, message: string): DataApiError {
    return this.create(ErrorCode.DATA_INCONSISTENT, `${resource}: ${message}`, { resource })
  },

  internal(error: Error, context?: string): DataApiError {
    const message = `Internal error${context ? ` in ${context}` : ''}: ${error.message}`
    const details = { originalError: error.message, context, ...describeFailure(error) }
    return this.create(ErrorCode.INTERNAL_SERVER_ERROR, message, details)
  },

  database(error: Error, operation?: string): DataApiError {
    const message = `Database error${operation ? ` during ${operation}` : ''}: ${error.message}`
    const details = { originalError: error.message, operation, ...describeFailure(error) }
    return this.create(ErrorCode.DATABASE_ERROR, message, details)
  },
}

export function isDataApiError(error: unknown): error is DataApiError {
  return error instanceof DataApiError
}

export function isDataApiNotFoundError(error: unknown): error is DataApiError {
  return isDataApiError(error) && error.code === ErrorCode.NOT_FOUND
}

/** The operation that was refused, such as "delete message group"; undefined for other errors. */
export const getInvalidOperationOperation = (error: DataApiError): string | undefined =>
  textOf(error, 'operation')

export const getInvalidOperationReason = (error: DataApiError): string | undefined => textOf(error, 'reason')

function textOf({ code, details }: DataApiError, field: string): string | undefined {
  const value = code === ErrorCode.INVALID_OPERATION ? details?.[field] : undefined
  return typeof value === 'string' ? value : undefined
}

export function isSerializedDataApiError(error: unknown): error is SerializedDataApiError {
  if (typeof error !== 'object' || error === null) return false
  const { code, message, status } = error as Record<string, unknown>
  return typeof code === 'string' && typeof message === 'string' && typeof status === 'number'
}

export function isRetryableErrorCode(code: ErrorCode): boolean {
  return RETRYABLE_ERROR_CODES.has(code)
}

/** Makes a `DataApiError` of whatever was thrown; one that already is one is returned itself. */
export function toDataApiError(error: unknown, context?: string): DataApiError {
  if (isDataApiError(error)) return error
  if (isSerializedDataApiError(error)) return DataApiError.fromJSON(error)
  const where = context ? ` in ${context}` : ''
  if (isSchemaError(error)) {
    return DataApiErrorFactory.validation(fieldErrorsOf(error.issues), `Validation failed${where}`)
  }
  if (error instanceof Error) return DataApiErrorFactory.internal(error, context)
  const originalError = String(error)
  return DataApiErrorFactory.create(
    ErrorCode.INTERNAL_SERVER_ERROR,
    `Unknown error${where}: ${originalError}`,
    { originalError, context },
  )
}

interface SchemaIssue {
  path: readonly PropertyKey[]
  message: string
}

function isSchemaError(error: unknown): error is Error & { issues: SchemaIssue[] } {
  return error instanceof Error && 'issues' in error && Array.isArray(error.issues)
}

function fieldErrorsOf(issues: SchemaIssue[]): FieldErrors {
  const fieldErrors: FieldErrors = {}
  for (const { path, message } of issues) {
    const key = path.length === 0 ? '_root' : path.map(String).join('.')
    ;(fieldErrors[key] ??= []).push(message)
  }
  return fieldErrors
}

export const SuccessStatus = {
  OK: 200,
  CREATED: 201,
  ACCEPTED: 202,
  NO_CONTENT: 204,
} as const
export type SuccessStatus = (typeof SuccessStatus)[keyof typeof SuccessStatus]

/** A handler's result with a status of its own, instead of the default for its method. */
export interface CustomStatusResult<Data = unknown> {
  status: SuccessStatus
  data?: Data
}

const successStatuses: ReadonlySet<unknown> = new Set(Object.values(SuccessStatus))

export function isCustomStatusResult(result: unknown): result is CustomStatusResult {
  return (
    typeof result === 'object' && result !== null && 'status' in result && successStatuses.has(result.status)
  )
}

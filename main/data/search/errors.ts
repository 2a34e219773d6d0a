import { DataApiError, DataApiErrorFactory, isDataApiError, toDataApiError } from '@shared/data/api/errors'
import type { ContentSource, SearchedEntity } from '@shared/data/search'

/** Says which of the searches of a request has failed. */
export const withTypeContext = (type: SearchedEntity, error: unknown): DataApiError =>
  inContext(error, `entity search type ${type}`)

export function withSourceContext(source: ContentSource, error: unknown): DataApiError {
  const failure = toSourceCursorError(source, error)
  const isCursorError = failure !== error
  return isCursorError && isDataApiError(failure)
    ? failure
    : inContext(failure, `content search source ${source}`)
}

/** The window sent a cursor for each source, so the error names the one that is wrong. */
function toSourceCursorError(source: ContentSource, error: unknown): unknown {
  if (!isDataApiError(error) || error.code !== 'VALIDATION_ERROR') return error
  const { cursor } = (error.details?.['fieldErrors'] ?? {}) as Record<string, string[]>
  return cursor ? DataApiErrorFactory.validation({ [`cursors.${source}`]: cursor }, error.message) : error
}

function inContext(error: unknown, context: string): DataApiError {
  if (!isDataApiError(error)) return toDataApiError(error, context)
  const { code, message, status, details, requestContext } = error
  return new DataApiError(code, `${context} failed: ${message}`, status, details, requestContext)
}

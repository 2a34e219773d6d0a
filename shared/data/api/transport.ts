import type { HttpMethod } from './define'
import type { SerializedDataApiError } from './errors'

/** A request of a page to the data API. */
export interface DataRequest {
  /** Chosen by the page and repeated in the response, to match the two. */
  id: string
  method: HttpMethod
  /** The concrete path, without query: "/topics/3f…/messages". */
  path: string
  /** Query parameters as plain values, not as encoded text. */
  params?: Record<string, unknown>
  body?: unknown
}

export interface DataResponse {
  id: string
  status: number
  data?: unknown
  error?: SerializedDataApiError
  metadata?: ResponseMetadata
}

export interface ResponseMetadata {
  timestamp: number
  /** Milliseconds; only while developing or with diagnostics on. */
  duration?: number
  handlerDuration?: number
}

import type { HttpMethod } from '@shared/data/api/define'
import type { DataRequest, DataResponse, ResponseMetadata } from '@shared/data/api/transport'

import { loggerService } from '../LoggerService'
import { sanitizeValue } from './sanitizeValue'

const logger = loggerService.withContext('DataApiDevtools')

const MAX_EVENTS = 500

interface RequestSummary {
  id: string
  state: 'pending' | 'success' | 'error'
  /** Milliseconds since 1970. */
  timestamp: number
  completedAt?: number
  requestId: string
  method: HttpMethod
  path: string
  status?: number
  retryAttempt: number
  /** Milliseconds as the window saw them, in the main process, and in the handler alone. */
  clientDuration?: number
  mainDuration?: number
  handlerDuration?: number
  error?: RequestFailure
}

interface RequestFailure {
  name?: string
  code?: string
  message?: string
  status?: number
  isRetryable?: boolean
}

interface RequestEvent extends RequestSummary {
  response?: unknown
}

/** Remembers the last requests of the window, for a look from the developer tools. */
export class DataApiDevtools {
  private readonly events = new Map<string, RequestEvent>()
  private readonly startMarks = new Map<string, number>()

  /** Off at first: answers may hold what nobody else should read. */
  capturePayloads = false

  recordStart({ id, method, path }: DataRequest, retryAttempt = 0): void {
    this.safeRecord(() => {
      this.startMarks.set(id, performance.now())
      const timestamp = Date.now()
      this.events.set(id, { id, requestId: id, state: 'pending', timestamp, method, path, retryAttempt })
      const [oldest] = this.events.keys()
      if (this.events.size > MAX_EVENTS && oldest) this.forget(oldest)
    })
  }

  recordSuccess({ requestId, response }: { requestId: string; response: DataResponse }): void {
    this.safeRecord(() =>
      this.finish(requestId, response.metadata, {
        state: 'success',
        status: response.status,
        response: this.capturePayloads ? sanitizeValue(response.data) : undefined,
      }),
    )
  }

  recordError({
    requestId,
    status,
    metadata,
    error,
  }: {
    requestId: string
    status: number
    metadata?: ResponseMetadata
    error: unknown
  }): void {
    this.safeRecord(() =>
      this.finish(requestId, metadata, { state: 'error', status, error: this.serializeError(error) }),
    )
  }

  snapshotSummaryEvents(): RequestSummary[] {
    return [...this.events.values()].map((event) => {
      const summary = { ...event }
      delete summary.response
      return summary
    })
  }

  /** `dataApiDevtools` in the console: `events()`, `details()`, `capture(true)`, `clear()`. */
  exposeControlSurface(): void {
    Object.assign(window, {
      dataApiDevtools: {
        events: () => this.snapshotSummaryEvents(),
        details: () => [...this.events.values()],
        capture: (on: boolean) => void (this.capturePayloads = on),
        clear: () => this.events.clear(),
      },
    })
  }

  private finish(
    requestId: string,
    { duration, handlerDuration }: Partial<ResponseMetadata> = {},
    outcome: Partial<RequestEvent>,
  ): void {
    const event = this.events.get(requestId)
    const started = this.startMarks.get(requestId)
    this.startMarks.delete(requestId)
    if (!event) return
    Object.assign(event, outcome, {
      completedAt: Date.now(),
      clientDuration: started === undefined ? undefined : performance.now() - started,
      mainDuration: duration,
      handlerDuration,
    })
  }

  private forget(requestId: string): void {
    this.events.delete(requestId)
    this.startMarks.delete(requestId)
  }

  private serializeError(error: unknown): RequestFailure {
    const fields = (typeof error === 'object' && error !== null ? error : {}) as Record<string, unknown>
    const text = typeof fields['message'] === 'string' ? fields['message'] : String(error)
    const textField = (name: string) => (typeof fields[name] === 'string' ? fields[name] : undefined)
    return {
      name: textField('name'),
      code: textField('code'),
      message: this.capturePayloads ? String(sanitizeValue(text)) : '<payload capture disabled>',
      status: typeof fields['status'] === 'number' ? fields['status'] : undefined,
      isRetryable: typeof fields['isRetryable'] === 'boolean' ? fields['isRetryable'] : undefined,
    }
  }

  /** A mistake in here must never reach the request. */
  private safeRecord(record: () => void): void {
    try {
      record()
    } catch (error) {
      logger.debug('A request could not be recorded', error)
    }
  }
}

export const dataApiDevtools = new DataApiDevtools()

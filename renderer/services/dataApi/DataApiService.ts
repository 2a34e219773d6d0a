import type { DataApiPath, DataChangeEffect } from '@shared/data/api'
import type { HttpMethod } from '@shared/data/api/define'
import { DataApiError } from '@shared/data/api/errors'
import type { DataRequest } from '@shared/data/api/transport'
import type { Unsubscribe } from '@shared/ipc/bridge'

import { dataApiDevtools } from './DataApiDevtools'
import {
  type AnswerOf,
  type CallOptions,
  type CallPath,
  type OptionalArgument,
  resolveTemplate,
} from './paths'

export type DataChangeListener = (effects: DataChangeEffect[]) => void

interface RawOptions {
  params?: Readonly<Record<string, unknown>>
  query?: unknown
  body?: unknown
}

/**
 * The window's way to the data API, for single reads and writes. Pages that show data use the hooks.
 *
 *     const topic = await dataApiService.get('/topics/:topicId', { params: { topicId } })
 *
 * Every refusal is a `DataApiError`; compare its `code`.
 */
class DataApiService {
  private readonly listeners = new Map<DataChangeListener, ReadonlySet<string> | 'all'>()
  private changes = 0
  private readonly lastChange = new Map<string, number>()

  constructor() {
    window.api?.dataApi.onDataChanged(this.handleChange)
  }

  get = this.caller('GET')
  post = this.caller('POST')
  put = this.caller('PUT')
  patch = this.caller('PATCH')
  delete = this.caller('DELETE')

  /** For callers that know the method only at run time. */
  async request(
    method: HttpMethod,
    path: string,
    { params, query, body }: RawOptions = {},
  ): Promise<unknown> {
    const request: DataRequest = {
      id: crypto.randomUUID(),
      method,
      path: resolveTemplate(path, params),
      params: query as DataRequest['params'],
      body,
    }
    dataApiDevtools.recordStart(request)
    const response = await window.api.dataApi.request(request)
    if (response.error) {
      const error = DataApiError.fromJSON(response.error)
      const { status, metadata } = response
      dataApiDevtools.recordError({ requestId: request.id, status, metadata, error })
      throw error
    }
    dataApiDevtools.recordSuccess({ requestId: request.id, response })
    return response.data
  }

  /** Calls the listener with the changes below these path templates, whoever made them. */
  onDataChanged(endpoints: readonly DataApiPath[] | 'all', listener: DataChangeListener): Unsubscribe {
    // A function of its own, so that one listener may follow several lists of endpoints.
    const own: DataChangeListener = (effects) => listener(effects)
    this.listeners.set(own, endpoints === 'all' ? endpoints : new Set(endpoints))
    return () => void this.listeners.delete(own)
  }

  /** A point in time, for `getChangesSince`. */
  getChangeMark(): number {
    return this.changes
  }

  /** What a view has missed while it did not listen. The single entities aren't remembered. */
  getChangesSince(mark: number, endpoints: readonly DataApiPath[]): DataChangeEffect[] {
    return endpoints
      .filter((endpoint) => (this.lastChange.get(endpoint) ?? 0) > mark)
      .map((endpoint) => ({ endpoint }))
  }

  private handleChange: DataChangeListener = (effects) => {
    this.changes += 1
    for (const { endpoint } of effects) this.lastChange.set(endpoint, this.changes)
    for (const [listener, endpoints] of this.listeners) {
      const heard = effects.filter(({ endpoint }) => endpoints === 'all' || endpoints.has(endpoint))
      if (heard.length) listener(heard)
    }
  }

  private caller<Method extends HttpMethod>(method: Method) {
    return <Path extends CallPath<Method>>(
      path: Path,
      ...[options]: OptionalArgument<CallOptions<Path, Method>>
    ) => this.request(method, path, options as RawOptions) as Promise<AnswerOf<Path, Method>>
  }
}

export const dataApiService = new DataApiService()

import type { HttpMethod } from '@shared/data/api/define'
import { DataApiError } from '@shared/data/api/errors'
import type { DataResponse } from '@shared/data/api/transport'
import { testApp } from './testApp'
import { onTestFinished } from 'vitest'

import { DbService } from '@main/data/db/DbService'
import { DataApiService } from '@main/data/api/DataApiService'

interface Input {
  query?: Record<string, unknown>
  body?: unknown
}

/** The data API on a fresh profile, asked as a window asks it. */
export async function testApi({ seeded = false } = {}) {
  const app = await testApp({ services: { DbService, DataApiService }, seeded })
  onTestFinished(() => app.stop())
  let lastId = 0

  const request = (method: HttpMethod, path: string, { query, body }: Input = {}): Promise<DataResponse> =>
    app
      .get('DataApiService')
      .getApiServer()
      .handleRequest({ id: String((lastId += 1)), method, path, params: query, body })

  /** The data of the response; a failure is thrown, as the client of the windows does. */
  const ask =
    (method: HttpMethod) =>
    async <T = never>(path: string, input?: Input): Promise<T> => {
      const response = await request(method, path, input)
      if (response.error) throw DataApiError.fromJSON(response.error)
      return response.data as T
    }

  return {
    app,
    request,
    get: ask('GET'),
    post: ask('POST'),
    put: ask('PUT'),
    patch: ask('PATCH'),
    delete: ask('DELETE'),
  }
}

export type TestApi = Awaited<ReturnType<typeof testApi>>

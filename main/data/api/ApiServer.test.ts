import { pathToFileURL } from 'node:url'

import { type MessageEvent, messages } from '@runtime'
import { answer, type HttpMethod } from '@shared/data/api/define'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { DataResponse } from '@shared/data/api/transport'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { testApi } from '@tests/support/testApi'
import { afterEach, describe, expect, it } from 'vitest'
import { z } from 'zod'

import { application } from '../../core/application'
import { ApiServer } from './ApiServer'
import { type ApiHandlers, implementApi } from './implementApi'
import { MiddlewareEngine } from './MiddlewareEngine'

afterEach(() => ApiServer.reset())

describe('finding a handler', () => {
  const named = (...methods: HttpMethod[]) =>
    Object.fromEntries(methods.map((method) => [method, () => undefined]))
  const handlers: ApiHandlers = {
    '/topics': named('GET'),
    '/topics/latest': named('GET'),
    '/topics/order:batch': named('PATCH'),
    '/topics/:topicId': named('GET', 'PATCH', 'DELETE'),
    '/topics/:topicId/messages': named('GET'),
    '/models/:id*': named('GET'),
    '/providers/:providerId/models:reconcile': named('POST'),
    '/providers/:providerId/models/:modelId*/support': named('GET'),
  }

  it.each<[HttpMethod, string, string | undefined, Record<string, string>?]>([
    ['GET', '/topics/latest', '/topics/latest', {}],
    ['DELETE', '/topics/latest', '/topics/:topicId', { topicId: 'latest' }],
    ['PATCH', '/topics/order:batch', '/topics/order:batch', {}],
    ['GET', '/topics/7/messages', '/topics/:topicId/messages', { topicId: '7' }],
    ['GET', '/topics/:topicId/messages', '/topics/:topicId/messages', {}],
    ['GET', '/models/a::b/c', '/models/:id*', { id: 'a::b/c' }],
    ['GET', '/models/', '/models/:id*', { id: '' }],
    ['POST', '/providers/p/models:reconcile', '/providers/:providerId/models:reconcile', { providerId: 'p' }],
    [
      'GET',
      '/providers/p/models/a/b/support',
      '/providers/:providerId/models/:modelId*/support',
      { providerId: 'p', modelId: 'a/b' },
    ],
    ['GET', '/providers/p/models/support', undefined],
    ['POST', '/topics', undefined],
    ['GET', '/models', undefined],
    ['GET', 'constructor', undefined],
  ])('%s %s', (method, path, pattern, params) => {
    const found = ApiServer.initialize(handlers).findHandler(path, method)
    expect(found?.handler).toBe(pattern && handlers[pattern]![method])
    expect(found?.params).toEqual(params)
  })
})

describe('answering', () => {
  const ask = (method: HttpMethod, handler: () => unknown) =>
    ApiServer.initialize({ '/x': { [method]: handler } }).handleRequest({ id: 'r1', method, path: '/x' })

  it.each<[HttpMethod, unknown, { status: number; data?: unknown }]>([
    ['GET', [1], { status: 200, data: [1] }],
    ['POST', undefined, { status: 201 }],
    ['DELETE', undefined, { status: 204 }],
    ['DELETE', { deletedIds: [] }, { status: 200, data: { deletedIds: [] } }],
    ['POST', { status: 202, data: [1] }, { status: 202, data: [1] }],
    ['GET', { status: 'pending' }, { status: 200, data: { status: 'pending' } }],
  ])('%s with %o', async (method, result, expected) => {
    const response = await ask(method, () => result)
    expect(response).toEqual({ id: 'r1', metadata: { timestamp: expect.any(Number) }, ...expected })
  })

  it.each<[string, () => never, Partial<DataResponse['error']>]>([
    [
      'of the data layer',
      () => {
        throw DataApiErrorFactory.notFound('Topic', '7')
      },
      { code: 'NOT_FOUND', status: 404, details: { resource: 'Topic', id: '7' } },
    ],
    [
      'of any other kind',
      () => {
        throw new Error('disk full')
      },
      { code: 'INTERNAL_SERVER_ERROR', status: 500, message: 'Internal error in GET /x: disk full' },
    ],
  ])('turns a failure %s into a response', async (_kind, handler, error) => {
    const response = await ask('GET', handler)
    expect(response).toMatchObject({ id: 'r1', status: error!.status, error })
    expect(structuredClone(response)).toEqual(response)
  })

  it('says which fields a request got wrong, with or without naming the request', async () => {
    const body = z.object({ name: z.string('must be a text') })
    const endpoint = { body, response: answer<void>() }
    const server = ApiServer.initialize(
      implementApi(
        { '/a': { POST: endpoint }, '/b': { POST: { ...endpoint, plainErrors: true } } },
        { '/a': { POST: () => undefined }, '/b': { POST: () => undefined } },
      ),
    )
    const post = (path: string) => server.handleRequest({ id: '', method: 'POST', path, body: { name: 1 } })
    const error = { code: 'VALIDATION_ERROR', details: { fieldErrors: { name: ['must be a text'] } } }
    expect((await post('/a')).error).toMatchObject({ ...error, message: 'Validation failed in POST /a' })
    expect((await post('/b')).error).toMatchObject({ ...error, message: 'Validation failed' })
    expect((await post('/c')).error).toMatchObject({
      code: 'NOT_FOUND',
      details: { resource: 'Handler', id: 'POST /c' },
      requestContext: { path: '/c', method: 'POST' },
    })
  })

  it('leaves the handler alone when a middleware refuses', async () => {
    const server = ApiServer.initialize({ '/x': { GET: () => 'reached' } })
    server.use({
      name: 'closed',
      execute: async () => {
        throw DataApiErrorFactory.resourceLocked('Database', 'main', 'restore')
      },
    })
    const response = await server.handleRequest({ id: '', method: 'GET', path: '/x' })
    expect(response).toMatchObject({ status: 423, error: { code: 'RESOURCE_LOCKED' } })
    expect(response.data).toBeUndefined()
  })
})

it('runs middlewares by priority, equals in the order in which they came', () => {
  const engine = new MiddlewareEngine()
  for (const [name, priority] of [
    ['b', undefined],
    ['a', 0],
    ['c', 50],
  ] as const) {
    engine.use({ name, priority, execute: (_request, _response, next) => next() })
  }
  expect(engine.getMiddlewares()).toEqual([
    'error-handler',
    'a',
    'request-logger',
    'b',
    'c',
    'response-formatter',
  ])
})

it('serves pages of the application and refuses all others', async () => {
  await testApi()
  const ownPage = pathToFileURL(`${application.getPath('app.root')}/index.html`).href
  const ask = (url: string, kind: 'window' | 'webview' = 'window') => {
    const event = { sender: { kind }, senderFrame: { url, parent: null } } as MessageEvent
    const request = { id: 'r1', method: 'GET', path: '/topics/latest' }
    return messages.request(event, IpcChannel.DataApi_Request, [request])
  }
  expect(await ask(ownPage)).toMatchObject({ id: 'r1', status: 200, data: { topic: null } })
  const refusal = {
    id: 'r1',
    status: 403,
    error: { code: 'PERMISSION_DENIED', message: 'Untrusted IPC sender' },
  }
  expect(await ask('https://example.com/')).toMatchObject(refusal)
  expect(await ask(ownPage, 'webview')).toMatchObject(refusal)
})

import '@renderer/services/testing'

import { serializeError } from '@shared/ai/serializedError'
import { DataApiError, DataApiErrorFactory, toDataApiError } from '@shared/data/api/errors'
import { KnownError } from '@shared/errors/failureKinds'
import { IpcError } from '@shared/ipc/IpcError'
import { beforeAll, describe, expect, it } from 'vitest'
import { z } from 'zod'

import { initI18n } from '@renderer/i18n'

import {
  classifyError,
  collectErrorText,
  formatAiSdkError,
  formatErrorDetails,
  formatErrorMessage,
  formatErrorMessageWithPrefix,
  isAbortError,
  isMcpErrorMessage,
  isSerializedAiSdkErrorUnion,
  serializeHealthCheckError,
} from '.'

beforeAll(initI18n)

const failed = (data: object) => new IpcError('AI_REQUEST_FAILED', 'raw words', data)
const apiCall = {
  name: 'AI_APICallError',
  message: 'no such key',
  stack: null,
  url: 'https://a.b',
  requestBodyValues: { model: 'm' },
  statusCode: 401,
  responseHeaders: { a: 'b' },
}

describe('a failure, for people', () => {
  it.each([
    ['its message', new Error('boom'), 'boom'],
    ['of the browser', new DOMException('too big', 'QuotaError'), 'too big'],
    ['from the database', DataApiErrorFactory.notFound('Topic', '7'), "Topic '7' not found"],
    [
      'what is wrong with a field',
      DataApiErrorFactory.validation({ name: ['Name is required'], emoji: ['too long'], _root: ['odd'] }),
      'Name is required; emoji: too long; odd',
    ],
    [
      'what a schema says',
      z.object({ size: z.object({ width: z.number('no number') }) }).safeParse({ size: {} }).error,
      'size.width: no number',
    ],
    [
      'what a route refuses',
      new IpcError('VALIDATION_FAILED', 'x', { issues: [{ path: ['a', 0], message: 'missing' }] }),
      'a.0: missing',
    ],
    [
      'no credit, wherever it is said',
      failed({ message: 'x', cause: { responseBody: 'Insufficient Balance' } }),
      'Your account at this service has no credit left. Top it up, or choose another service.',
    ],
    ['what a status means', failed(apiCall), 'The API key was refused. no such key'],
    [
      'a key that is refused with a status of its own',
      failed({ ...apiCall, statusCode: 400, message: 'API key not valid.' }),
      'The API key was refused. Check it in the settings of the service. API key not valid.',
    ],
    ['the text that was named', { message: 'x', i18nKey: 'no_response' }, 'The model gave no answer'],
    [
      'who has signed out',
      failed({ message: 'x', i18nKey: 'signed_out', providerId: 'openai' }),
      'You are no longer signed in to OpenAI. Sign in again.',
    ],
    ['our own services', { error: { message: 'gateway is off', type: 'x' } }, 'gateway is off'],
    [
      'a broken connection',
      { message: 'Failed to process successful response' },
      'The connection ended before the answer was complete. Check the network connection and try again.',
    ],
    [
      'a download that breaks off',
      { message: 'terminated: other side closed' },
      'The connection ended before the answer was complete. Check the network connection and try again.',
    ],
    [
      'a service that is not running',
      { message: 'Cannot connect to API: connect ECONNREFUSED 127.0.0.1:11434' },
      'The service does not answer. Check its address, and that it is running.',
    ],
    [
      'a server that can not be found',
      { message: 'getaddrinfo ENOTFOUND dav.example.com' },
      'The service could not be reached. Check the network connection and the proxy settings.',
    ],
    [
      'a request that went nowhere',
      { message: 'Search failed: fetch failed' },
      'The service could not be reached. Check the network connection and the proxy settings.',
    ],
    [
      'a search service that never answers',
      { kind: 'service', message: 'Tavily search failed: The operation was aborted due to timeout' },
      'The service did not answer in time.',
    ],
    [
      'a search service, with codes and JSON',
      new IpcError('INTERNAL', 'Tavily search failed: HTTP 401 {"detail":{"error":"Unauthorized"}}', {
        kind: 'service',
      }),
      'The API key was refused. Check it in the settings of the service.',
    ],
    ['a file', { message: "ENOENT: no such file, open '/a's/b'" }, "File or folder not found (/a's/b)"],
    [
      'two files, in words of ours',
      { message: "It was not saved: EACCES: permission denied, rename '/a' -> '/b'" },
      'No permission (/a)',
    ],
    [
      'a file that nothing opens',
      { message: 'ENOPROGRAM: no program is installed for it, open' },
      'No program is installed for it',
    ],
    ['a rare one', { message: 'EMFILE: too many open files, open' }, 'too many open files'],
    ['nothing', null, ''],
  ])('%s', (_, failure, text) => {
    expect(formatErrorMessage(failure)).toBe(text)
  })

  it.each([
    [
      'a file in a folder called "billing"',
      Object.assign(new Error("ENOENT: no such file, open '/billing/payment.pdf'"), {
        code: 'ENOENT',
        path: '/billing/payment.pdf',
      }),
      'File or folder not found (/billing/payment.pdf)',
    ],
    ['words of ours', new Error('The quota is a number'), 'The quota is a number'],
    [
      'what we have thrown for people to read',
      new KnownError('provider_address_missing', 'Acme has no address'),
      'This service has no address yet. Enter it in the settings, under “Model services”.',
    ],
    [
      'a full disk, whoever tells of it',
      new Error('It was not saved: full', {
        cause: Object.assign(new Error('full'), { code: 'SQLITE_FULL' }),
      }),
      'The disk is full, so nothing more can be saved. Free some space.',
    ],
    [
      'what fetch says of a service that is not running',
      new TypeError('fetch failed', { cause: Object.assign(new Error('x'), { code: 'ECONNREFUSED' }) }),
      'The service does not answer. Check its address, and that it is running.',
    ],
    [
      'a connection that a firewall refuses',
      new TypeError('fetch failed', {
        cause: Object.assign(new Error('connect EACCES 1.2.3.4:443'), { code: 'EACCES', syscall: 'connect' }),
      }),
      'The service could not be reached. Check the network connection and the proxy settings.',
    ],
    [
      'more than its cause',
      new Error('The diagram server is away', {
        cause: Object.assign(new Error('x'), { code: 'ENOTFOUND' }),
      }),
      'The diagram server is away',
    ],
    [
      'what a service has answered',
      new KnownError('service', 'Search failed: HTTP 402 payment required'),
      'Your account at this service has no credit left. Top it up, or choose another service.',
    ],
  ])('keeps its kind on the way from the main process: %s', (_, thrown, text) => {
    const arrive = (sent: object) => JSON.parse(JSON.stringify(sent)) as never
    expect(formatErrorMessage(IpcError.fromJSON(arrive(IpcError.from(thrown))))).toBe(text)
    const record = serializeError(thrown)
    expect(formatErrorMessage(new IpcError('AI_REQUEST_FAILED', record.message!, arrive(record)))).toBe(text)
    const data = DataApiError.fromJSON(arrive(toDataApiError(thrown, 'GET /x')))
    expect(formatErrorMessage(data)).toContain(text)
  })

  it('stands behind what was attempted', () => {
    expect(formatErrorMessageWithPrefix(new Error('boom'), 'Could not copy: ')).toBe('Could not copy: boom')
    expect(formatErrorMessageWithPrefix(new Error('Try again.'), 'Could not copy')).toBe(
      'Could not copy. Try again.',
    )
    expect(formatErrorMessageWithPrefix(undefined, 'Failed to copy')).toBe('Failed to copy')
  })

  it('shows what is known when there is no message, and no headers', () => {
    const error = Object.assign(new Error(''), { code: 7, headers: { secret: 1 }, self: null as unknown })
    error.self = error
    Object.defineProperty(error, 'locked', { get: () => void expect.unreachable(), enumerable: false })
    const details = formatErrorDetails(error)
    expect(details).toMatch(/^Error Details:\n {2}\{\n {4}/)
    expect(details).toContain('"code": 7')
    expect(details).toContain('"locked": "<Unable to access property>"')
    expect(details).not.toMatch(/secret|"stack"/)
    expect(formatErrorDetails('boom')).toBe('Error Details:\n  "boom"')
  })

  it('lists everything about a refused request', () => {
    expect(isSerializedAiSdkErrorUnion(apiCall)).toBe(true)
    expect(formatAiSdkError(apiCall)).toBe(
      'AI_APICallError: no such key\nStatus code: 401\nRequest URL: https://a.b\nRequest body: {"model":"m"}\n' +
        'Response headers: {\n  "a": "b"\n}',
    )
  })
})

describe('what kind of failure it is', () => {
  it.each([
    [new DOMException('x', 'AbortError'), true],
    [new Error('Request was aborted.'), true],
    [new DOMException('Request was aborted.', 'TimeoutError'), false],
    [new Error('signal is aborted without reason'), true],
    [failed({ name: 'AbortError', message: '' }), true],
    [new Error('boom'), false],
    [undefined, false],
  ])('an abort or not: %o', (failure, isAbort) => {
    expect(isAbortError(failure)).toBe(isAbort)
  })

  it.each([
    ['429 You exceeded your current quota', 'quota'],
    ['Rate limit reached', 'rate_limit'],
    ['Invalid API key', 'auth'],
    ["This model's maximum context length is 8192 tokens", 'context_too_long'],
    ['The model `x` does not exist', 'model_not_found'],
    ['[MCP] gone', 'mcp'],
    ['fetch failed', 'network'],
    ["Tavily search failed: a.test can't be reached (ENOTFOUND)", 'network'],
    ['Failed to process successful response terminated', 'interrupted'],
    ['Invalid JSON response', 'interrupted'],
    ['Cannot connect to API: other side closed', 'network'],
    ['Response stream ended without a finish reason.', 'interrupted'],
    ['No output generated. The model stream ended without a finish chunk.', 'interrupted'],
    ['Overloaded', 'server'],
    ['database or disk is full', 'disk_full'],
    ['hm', 'unknown'],
  ])('%s: %s', (message, category) => {
    expect(classifyError({ name: 'Error', message })).toMatchObject({ category })
  })

  it.each([
    [new Error("The folder 'Network plans' is not empty"), 'unknown'],
    [new KnownError('signed_out', 'Nobody is signed in'), 'auth'],
    [Object.assign(new Error('Over quota'), { name: 'AI_APICallError' }), 'quota'],
  ])('looks at the words of services alone: %s', (thrown, category) => {
    expect(classifyError(serializeError(thrown))).toMatchObject({ category })
  })

  it.each([
    [401, 'See our billing page', 'auth'],
    [403, 'Insufficient balance', 'quota'],
    [403, 'no', 'auth'],
    [504, 'Gateway Time-out', 'server'],
    [429, 'Slow down', 'rate_limit'],
    [400, 'Unknown field: timeout', 'unknown'],
    [407, 'Proxy Authentication Required', 'network'],
    [
      429,
      'You exceeded your current quota, check your billing details. Please retry in 28.4s.',
      'rate_limit',
    ],
    [429, 'Quota exceeded, check your billing details. limit: 0. Please retry in 28.4s.', 'quota'],
    [429, 'Your team has used all credits. Please purchase more credits.', 'quota'],
    [413, 'Request too large: Limit 6000, Requested 8321. Upgrade at /settings/billing', 'context_too_long'],
    [400, 'Your request was rejected as a result of our safety system', 'refused'],
    [400, 'messages.0.content.1.image.source.base64: image exceeds 5 MB maximum', 'picture'],
    [500, 'no', 'server'],
  ])('goes by the status first: %i %s', (statusCode, responseBody, category) => {
    const failure = { name: 'AI_APICallError', message: 'x', statusCode, responseBody }
    expect(classifyError(failure)).toMatchObject({ category })
  })

  it('blames no key where the service only denies access', () => {
    const failure = { name: 'AI_APICallError', message: 'No access to this model' }
    expect(classifyError({ ...failure, statusCode: 403 }).i18nKey).toBe('error.http.403')
    expect(classifyError({ ...failure, statusCode: 401 }).i18nKey).toBe('error.diagnosis.auth')
  })

  it('tells what the last of several attempts met', () => {
    const message = 'Failed after 3 attempts. Last error: AI_APICallError: No luck today'
    const failure = {
      name: 'AI_RetryError',
      message,
      lastError: { name: 'AI_APICallError', statusCode: 500 },
    }
    expect(classifyError(failure)).toMatchObject({ category: 'server' })
    const text = 'The service had an internal error. No luck today'
    expect(formatErrorMessage(failure)).toBe(text)
    expect(formatErrorMessage(new IpcError('AI_REQUEST_FAILED', message, failure))).toBe(text)
  })

  it('looks at the causes, but not for ever', () => {
    const chain = [5, 4, 3, 2, 1].reduce<object | undefined>(
      (cause, level) => ({ message: `level ${level}`, cause }),
      undefined,
    )
    expect(collectErrorText(chain)).toBe('level 1 level 2 level 3 level 4')
    expect(isMcpErrorMessage('see mcpserver')).toBe(false)
  })
})

it('keeps what a check of a model found', () => {
  expect(serializeHealthCheckError(failed(apiCall))).toBe(failed(apiCall).data ?? apiCall)
  expect(serializeHealthCheckError(new Error(''))).toMatchObject({ name: 'Error', message: null })
  expect(serializeHealthCheckError({ a: 1 })).toEqual({ name: null, message: '{"a":1}', stack: null })
})

import { describe, expect, it } from 'vitest'

import { formatGatewayModelId } from './gatewayModelId'
import { hideSecrets } from '../utils/hideSecrets'
import { serializeError, toSerializable } from './serializedError'

describe('a failure as plain data', () => {
  it('tells what was asked of whom, without keys and without what was said', () => {
    const error = Object.assign(new Error('Refused: Bearer abcdef123456', { cause: new Error('closed') }), {
      url: 'https://me:secret@ai.example/v1?key=abc&alt=sse',
      requestBodyValues: {
        model: 'gpt-4o',
        temperature: 0.5,
        messages: [{ role: 'user', content: 'My diary' }],
        system: 'Be kind',
        thinking: { type: 'enabled' },
      },
      statusCode: 401,
      responseHeaders: { 'set-cookie': 'session=1', 'retry-after': '3' },
      responseBody: 'x'.repeat(10_000),
      isRetryable: false,
    })
    const record = serializeError(error)
    expect(record).toMatchObject({
      name: 'Error',
      message: 'Refused: Bearer ***',
      cause: 'Error: closed',
      url: 'https://***@ai.example/v1?key=***&alt=***',
      requestBodyValues: {
        model: 'gpt-4o',
        temperature: 0.5,
        messages: '[1 items]',
        system: '[7 characters]',
        thinking: { type: 'enabled' },
      },
      statusCode: 401,
      responseHeaders: { 'set-cookie': '***', 'retry-after': '3' },
    })
    expect(record.responseBody!.length).toBeLessThan(5000)
    expect(record).not.toHaveProperty('toolName')
    expect(structuredClone(record)).toEqual(record)
  })

  it('cleans the errors inside as well', () => {
    const inner = Object.assign(new Error('No'), { url: 'https://a.example/?token=abc', prompt: ['diary'] })
    const record = serializeError(Object.assign(new Error('Gave up'), { lastError: inner, errors: [inner] }))
    expect(JSON.stringify(record)).not.toMatch(/abc|diary/)
    expect(record.lastError).toMatchObject({ url: 'https://a.example/?token=***' })
  })

  it.each([
    ['just a text', 'just a text'],
    [undefined, 'undefined'],
    [{ code: 3 }, '{"code":3}'],
  ])('can be made of whatever was thrown: %j', (thrown, message) => {
    expect(serializeError(thrown)).toEqual({ name: null, message, stack: null })
  })
})

it('makes JSON of what refers to itself or refuses', () => {
  const circle: Record<string, unknown> = { big: 3n }
  circle['self'] = circle
  expect(toSerializable(circle)).toEqual({ big: '3', self: '[Circular]' })
  const refusing = {
    toJSON() {
      throw new Error('No')
    },
  }
  expect(toSerializable(refusing)).toBe('[object Object]')
})

it.each([
  ['Incorrect API key provided: sk-proj-abcdefghijklmnop.', 'Incorrect API key provided: ***.'],
  ['Authorization: Bearer abc123def', 'Authorization: Bearer ***'],
  ['No way over http://me:pass@word@proxy:1', 'No way over http://***@proxy:1'],
  ['{"password":"all letters","user":"me"}', '{"password":"***","user":"me"}'],
  ['{"password":"one\\"two","user":""}', '{"password":"***","user":""}'],
  ['{"input":"{\\"token\\":\\"all letters\\",\\"n\\":1}"}', '{"input":"{\\"token\\":\\"***\\",\\"n\\":1}"}'],
  ['x-api-key: 0123abcd4567', 'x-api-key: ***'],
  ['{"at":"http://host:8080","to":"me@home"}', '{"at":"http://host:8080","to":"me@home"}'],
  ['Password: required', 'Password: required'],
  ['Bearer authentication of this task-force', 'Bearer authentication of this task-force'],
])('hides keys in a text: %s', (text, shown) => {
  expect(hideSecrets(text)).toBe(shown)
})

it('looks for keys in a long text without taking minutes', { timeout: 30_000 }, () => {
  const text = 'token:'.repeat(200_000)
  expect(hideSecrets(text)).toBe(text)
})

it('names models for the gateway, where it can', () => {
  expect(formatGatewayModelId('ollama', 'llama3:8b')).toBe('ollama:llama3:8b')
  expect(() => formatGatewayModelId('a:b', 'm')).toThrow('Provider id "a:b" contains ":" and cannot')
  expect(() => formatGatewayModelId('zentriai', 'zentriai-default')).toThrow('not available')
})

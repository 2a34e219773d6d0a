import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

import { expect, it, onTestFinished } from 'vitest'

import { BODY_LIMIT } from './bodies'
import { type NetworkEvent, recordRequests } from './recorder'

const KEY = 'sk-Ab3dE5fG7hJ9kL1mN2'

it('records what the main process asks, without its keys, and changes no answer', async () => {
  const server = http.createServer(async (request, response) => {
    const body = await text(request)
    response.writeHead(body ? 200 : 500, { 'Content-Type': 'application/json' }).end(body || '{}')
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const events: NetworkEvent[] = []
  const before = [globalThis.fetch, http.request]
  const stop = recordRequests({
    add: (event) => void events.push(event),
    change: (id, patch) =>
      void Object.assign(
        events.find((event) => event.id === id)!,
        patch,
      ),
  })
  onTestFinished(() => void server.close())

  const address = `http://me:${KEY}@127.0.0.1:${port}/${KEY}/v1?api_key=${KEY}&page=2`
  const body = JSON.stringify({ nested: { token: { value: KEY } }, name: 'Ann' })
  const headers = { Authorization: `Bearer ${KEY}`, 'Content-Type': 'application/json' }
  const answer = await fetch(address.replace(`me:${KEY}@`, ''), { method: 'POST', body, headers })
  expect(await answer.text()).toBe(body)
  await fetch(`http://127.0.0.1:${port}/long`, {
    method: 'POST',
    body: `["${'x'.repeat(BODY_LIMIT)}"]`,
    headers,
  })
  const plain = await new Promise<http.IncomingMessage>((resolve) => http.get(address, resolve))
  expect(await text(plain)).toBe('{}')
  stop()
  expect([globalThis.fetch, http.request]).toEqual(before)

  await expect.poll(() => events.every(({ responseBody }) => responseBody)).toBe(true)
  const [asked, long, got] = events
  expect(asked).toMatchObject({ source: 'fetch', state: 'success', method: 'POST', status: 200 })
  expect(asked!.requestBody!.text).toBe('{"nested":{"token":"REDACTED"},"name":"Ann"}')
  expect(asked!.url).toContain('page=2')
  expect(long!.requestBody).toMatchObject({ truncated: true, text: undefined })
  expect(got).toMatchObject({ source: 'http', state: 'error', error: 'HTTP 500 Internal Server Error' })
  expect(JSON.stringify(events)).not.toContain(KEY)
})

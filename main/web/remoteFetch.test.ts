import http from 'node:http'
import net, { type AddressInfo } from 'node:net'

import { beforeAll, beforeEach, expect, it } from 'vitest'

import { isAllowedHtmlArtifactRequest } from './htmlArtifactRequests'
import {
  fetchRemoteText,
  type RemoteFetchOptions,
  type RemoteNetwork,
  sanitizeRemoteUrl,
} from './remoteFetch'

/** Every public address leads to this server; who asks for another one finds nobody. */
let asked: string[] = []
const server = http.createServer(async ({ url, headers }, response) => {
  asked.push(`${headers.host}${url} ${headers.authorization ?? ''}`.trim())
  const { pathname, searchParams } = new URL(url!, 'http://any')
  if (pathname === '/to') response.writeHead(302, { Location: searchParams.get('url')! }).end()
  else if (pathname === '/page') {
    const [type, bytes] = [searchParams.get('type')!, searchParams.get('bytes')!]
    response.writeHead(200, { 'Content-Type': type }).end(Buffer.from(bytes, 'latin1'))
  } else if (pathname === '/gone') response.writeHead(410).end()
  else if (pathname === '/declared') response.writeHead(200, { 'Content-Length': 11 }).flushHeaders()
  else if (pathname === '/cut')
    response.writeHead(200, { 'Content-Length': 11 }).write('five!', () => response.destroy())
  else if (pathname === '/silent') response.flushHeaders()
  else response.write('ünicode', () => response.end('!!'))
})
const ADDRESSES: Record<string, string[]> = {
  'example.com': ['93.184.216.34'],
  'other.org': ['2606:4700::1111'],
  'sly.com': ['93.184.216.34', '192.168.1.1'],
  'nowhere.com': [],
}
const network: RemoteNetwork = {
  lookup: async (host) => ADDRESSES[host]!.map((address) => ({ address, family: net.isIP(address) })),
  async connect(_url, address) {
    expect([...ADDRESSES['example.com']!, ...ADDRESSES['other.org']!]).toContain(address)
    return net.connect((server.address() as AddressInfo).port, '127.0.0.1')
  },
}
const read = (url: string, options?: RemoteFetchOptions) => fetchRemoteText(url, options, network)

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return () => {
    server.close().closeAllConnections()
  }
})
beforeEach(() => void (asked = []))

const LOCAL = 'Unsafe remote url: local or private addresses are not allowed'
it.each([
  ['no url', 'Invalid remote url: no url'],
  ['file:///etc/passwd', 'Invalid remote url: file:///etc/passwd'],
  ['https://ann:@example.com/', 'Unsafe remote url: credentials are not allowed'],
  ['http://sub.localhost/', `${LOCAL} (sub.localhost)`],
  ['http://0x7f.1/', `${LOCAL} (127.0.0.1)`],
  ['http://[::ffff:10.0.0.1]/', `${LOCAL} ([::ffff:a00:1])`],
])('refuses %s without asking for its name', async (url, message) => {
  expect(() => sanitizeRemoteUrl(url)).toThrow(message)
  await expect(read(url)).rejects.toThrow(message)
  expect(isAllowedHtmlArtifactRequest(url)).toBe(false)
})

it('spares the host that the user has configured, at its port and scheme alone', () => {
  const configured = 'http://127.0.0.1:8080/v1'
  expect(sanitizeRemoteUrl('http://localhost:8080/a', configured)).toBe('http://localhost:8080/a')
  for (const url of ['http://localhost:8081/', 'https://localhost:8080/', 'http://192.168.1.1:8080/']) {
    expect(() => sanitizeRemoteUrl(url, configured)).toThrow(LOCAL)
  }
})

it('lets model-written pages load inline data and public addresses, and open no WebSocket', () => {
  const allowed = ['data:text/html,hi', 'blob:null/1', 'https://cdn.example.com/a.js']
  const urls = [...allowed, 'wss://example.com/', 'ws://127.0.0.1/', 'file:///a.js']
  expect(urls.filter(isAllowedHtmlArtifactRequest)).toEqual(allowed)
})

it.each([
  ['http://sly.com/', {}, 'DNS resolved to local or private address (sly.com -> 192.168.1.1)'],
  ['http://nowhere.com/', {}, 'Unsafe remote url: DNS returned no addresses (nowhere.com)'],
  ['http://example.com/', { maxRedirects: 0.5 }, 'maxRedirects must be a non-negative safe integer'],
  ['http://example.com/gone', {}, 'HTTP error: 410'],
  ['http://example.com/to?url=/', {}, 'HTTP error: 302'],
  ['http://example.com/to?url=/to?url=/', { maxRedirects: 1 }, 'HTTP error: 302'],
  ['http://example.com/to?url=http://[', { maxRedirects: 1 }, 'Invalid redirect location: http://['],
  ['http://example.com/to?url=http://127.0.0.1/', { maxRedirects: 5 }, `${LOCAL} (127.0.0.1)`],
  ['http://example.com/', { maxBytes: 9 }, 'Remote response too large: exceeded 9 bytes'],
  ['http://example.com/declared', { maxBytes: 10 }, 'Remote response too large: 11 bytes exceeds 10 bytes'],
  ['http://example.com/cut', {}, 'Remote response aborted before completion'],
  ['http://example.com/silent', { timeoutMs: 50 }, 'The operation was aborted due to timeout'],
])('says why %s with %j fails', async (url, options, message) => {
  await expect(read(url, options)).rejects.toThrow(message)
})

it('reads what fits, and hands secrets to no other host, not even on the way back', async () => {
  const back = encodeURIComponent('http://example.com/')
  const there = encodeURIComponent(`http://other.org/to?url=${back}`)
  const headers = { Authorization: 'secret' }
  const options = { headers, maxRedirects: 2, maxBytes: 10 }
  expect(await read(`http://example.com/to?url=${there}`, options)).toBe('ünicode!!')
  expect(asked.map((line) => line.replace(/\?.*(?= )|\?.*$/, ''))).toEqual([
    'example.com/to secret',
    'other.org/to',
    'example.com/',
  ])
  expect(headers).toEqual({ Authorization: 'secret' })
})

it.each([
  ['text/html; charset=GBK', '\xC4\xE3\xBA\xC3', '你好'],
  ['text/html', '<meta charset="windows-1251">\xCF\xF0', '<meta charset="windows-1251">Пр'],
  ['text/html; charset=none-such', '\xC3\xBC', 'ü'],
  ['text/html', '\xEF\xBB\xBF\xC3\xBC', 'ü'],
])('reads %s as its writer meant it', async (type, bytes, text) => {
  expect(await read(`http://example.com/page?${new URLSearchParams({ type, bytes })}`)).toBe(text)
})

it('gives up at once when the caller does, also while a name is looked up', async () => {
  const controller = new AbortController()
  const lookup = () => new Promise<never>(() => controller.abort(new Error('Never mind')))
  const fetched = fetchRemoteText(
    'http://example.com/',
    { signal: controller.signal },
    { ...network, lookup },
  )
  await expect(fetched).rejects.toThrow('Never mind')
})

import http from 'node:http'
import net, { type AddressInfo } from 'node:net'

import { pageServer } from '@runtime'
import { failures, startRuntime } from '@runtime/fixtures/runtime'

import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { beforeAll, expect, it } from 'vitest'

import { createInMemoryMcpServer } from './index'

/** The proxy leads every public address to this site. */
const SITE = 'http://93.184.216.34'
const asked: string[] = []
const site = http.createServer((request, response) => {
  const { pathname } = new URL(request.url!, SITE)
  asked.push(`${request.headers.host}${pathname}`)
  response.setHeader('Content-Type', 'text/html')
  if (pathname === '/local') response.writeHead(302, { Location: 'http://127.0.0.1:1/secret' }).end()
  else if (pathname === '/never') response.flushHeaders()
  else if (pathname === '/json') response.end('{"cups": 2}')
  else {
    response.setHeader('Set-Cookie', 'guest=yes; Max-Age=1000')
    response.end(`<title>Tea ${pathname}</title><h1>Tea</h1><p>${request.headers.cookie ?? 'stranger'}</p>
      <label>Cups <input value="2"></label><button>Pour</button>`)
  }
})
site.on('connect', (_request, socket) => {
  const onward = net.connect((site.address() as AddressInfo).port, '127.0.0.1', () =>
    socket.write('HTTP/1.1 200 OK\r\n\r\n'),
  )
  onward.on('error', () => socket.destroy())
  socket.on('error', () => onward.destroy())
  socket.pipe(onward).pipe(socket)
})

beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const endRuntime = await startRuntime()
  pageServer.setProxyRoute(() => `http://127.0.0.1:${(site.address() as AddressInfo).port}`)
  return async () => {
    await endRuntime()
    site.close()
    site.closeAllConnections()
    expect(failures).toEqual([])
  }
})

async function connect(server = '@zentri/browser') {
  const [near, far] = InMemoryTransport.createLinkedPair()
  await (await createInMemoryMcpServer(server)).connect(far)
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(near)
  const call = async (name: string, given: Record<string, unknown> = {}) => {
    const { content, isError } = await client.callTool({ name, arguments: given })
    const [{ text, data }] = content as [{ text?: string; data?: string }]
    if (isError) return { error: text }
    if (data) return data
    try {
      return JSON.parse(text!) as unknown
    } catch {
      return text
    }
  }
  return { client, call }
}
it('fetches pages in four forms, but follows none into this computer', async () => {
  const { client, call } = await connect('@zentri/fetch')
  const forms = {
    fetch_html: expect.stringContaining('<title>Tea /a</title>'),
    fetch_txt: expect.stringMatching(/stranger Cups Pour$/),
    fetch_markdown: expect.stringMatching(/^# Tea\n\nstranger/),
    fetch_json: { error: expect.stringContaining('JSON') },
  }
  for (const [form, content] of Object.entries(forms)) {
    expect(await call(form, { url: `${SITE}/a` })).toEqual(content)
  }
  expect(await call('fetch_json', { url: `${SITE}/json`, headers: { Accept: '*/*' } })).toEqual({ cups: 2 })
  const url = `${SITE}/local`
  expect(await call('fetch_txt', { url })).toEqual({ error: expect.stringContaining('Unsafe remote url') })
  await client.close()
})

type Opened = { tabId: string }

it('opens, reads and shows pages, each mode with cookies of its own', async () => {
  const { client, call } = await connect()
  const { tools } = await client.listTools()
  expect(tools).toHaveLength(8)

  const first = (await call('open', { url: `${SITE}/a` })) as Opened
  expect(first).toMatchObject({ currentUrl: `${SITE}/a`, title: 'Tea /a' })
  expect(await call('snapshot')).toBe('# Tea\nstranger\nCups\n[field] Cups = 2\n[button] Pour')
  expect(await call('open', { url: `${SITE}/a`, format: 'txt', selector: 'p' })).toMatchObject({
    content: 'guest=yes',
  })
  expect(
    await call('open', { url: `${SITE}/a`, privateMode: true, format: 'markdown', maxChars: 5 }),
  ).toMatchObject({
    content: '# Tea\n... [truncated at 5 chars]',
  })
  expect(await call('snapshot', { privateMode: true, selector: 'p' })).toBe('stranger')
  const read = { format: 'json', newTab: true }
  const second = (await call('open', { url: `${SITE}/json`, ...read })) as Opened
  expect(second).toMatchObject({ content: { cups: 2 } })
  expect(await call('open', { url: `${SITE}/b`, format: 'json' })).toMatchObject({
    tabId: second.tabId,
    content: { data: expect.stringContaining('Tea') },
  })
  expect(await call('list_tabs')).toEqual([
    { id: first.tabId, title: 'Tea /a', url: `${SITE}/a`, isActive: false },
    { id: second.tabId, title: 'Tea /b', url: `${SITE}/b`, isActive: true },
  ])
  await call('switch_tab', { tabId: first.tabId })
  expect(await call('execute', { code: 'Promise.resolve({ title: document.title })' })).toEqual({
    title: 'Tea /a',
  })
  expect(await call('execute', { code: 'nothing.at.all' })).toMatchObject({
    error: expect.stringContaining('nothing is not defined'),
  })
  const picture = Buffer.from((await call('screenshot', { format: 'jpeg', quality: 50 })) as string, 'base64')
  expect(picture.subarray(0, 2).toString('hex')).toBe('ffd8')
  await call('close_tab', { tabId: first.tabId })
  expect(await call('close_tab', { tabId: first.tabId })).toEqual({ error: `Tab ${first.tabId} not found` })
  expect(await call('reset', { privateMode: false })).toBe('reset')
  expect(await call('list_tabs')).toEqual([])
  expect(await call('list_tabs', { privateMode: true })).toHaveLength(1)
  await client.close()
})

it('is led to nothing of this computer, and lives on after a page that never comes', async () => {
  const [one, other] = [await connect(), await connect()]
  asked.length = 0
  for (const url of ['http://127.0.0.1/', 'http://user:word@site.com/', 'file:///etc/passwd']) {
    expect(await one.call('open', { url })).toMatchObject({
      error: expect.stringMatching(/^(Unsafe|Invalid) remote url/),
    })
  }
  expect(asked).toEqual([])
  expect(await one.call('open', { url: `${SITE}/local`, format: 'txt' })).toMatchObject({
    error: expect.any(String),
  })
  expect(await one.call('open', { url: `${SITE}/never`, timeout: 500 })).toEqual({
    error: 'Navigation timed out',
  })
  // Two servers share nothing.
  await Promise.all([one, other].map(({ call }) => call('open', { url: `${SITE}/c` })))
  await one.client.close()
  expect(await other.call('list_tabs')).toMatchObject([{ url: `${SITE}/c` }])
  await other.client.close()
  expect(asked.filter((address) => address.startsWith('127'))).toEqual([])
})

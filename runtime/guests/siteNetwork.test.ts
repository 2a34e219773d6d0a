import http from 'node:http'
import type { AddressInfo } from 'node:net'

import { beforeAll, beforeEach, expect, it, vi } from 'vitest'

import { failures, openWindow, soon, startRuntime } from '../fixtures/runtime'
import { type AppWindow, pageServer } from '../index'
import { noteOutside } from '../server/whereabouts'
import type { PageHost } from '../windows/page'

const PUBLIC = 'http://93.184.216.34/'

/** Everybody may give a name of the public web such an address. */
vi.mock('node:dns/promises', () => ({ lookup: async () => [{ address: '127.0.0.1', family: 4 }] }))
/** What lies behind the proxy. */
const outside = new Set([PUBLIC])

/** A service of this computer, and at the same time the proxy behind which the public web lies. */
const server = http.createServer((request, response) => {
  const url = new URL(request.url!, `http://${request.headers.host}`)
  visited.push(url.href)
  response.setHeader('Access-Control-Allow-Origin', '*')
  const to = url.searchParams.get('redirect')
  if (to) return response.writeHead(302, { Location: to }).end()
  response.setHeader('Content-Type', url.pathname.endsWith('script') ? 'text/javascript' : 'text/html')
  response.end(url.pathname === '/page' ? TRY : '')
})
server.on('upgrade', (request, socket) => {
  visited.push(`http://${request.headers.host}${request.url}`)
  socket.destroy()
})
server.on('connect', (_, socket) => socket.destroy())
server.on('clientError', ({ message }, socket) => {
  visited.push(message)
  socket.destroy()
})
let visited: string[] = []
let local: string
let window: AppWindow

/** Asks for the address in all the ways that a page has. */
const TRY = `<title>Page</title><script>
  const element = (name, values) => new Promise((resolve) => {
    const node = Object.assign(document.createElement(name), values)
    node.onload = node.onerror = () => resolve()
    document.body.append(node)
  })
  const ask = (url) => Promise.all([
    // A frame that is refused never tells.
    Promise.race([element('iframe', { src: url + 'frame' }), new Promise((resolve) => setTimeout(resolve, 500))]),
    fetch(url + 'fetch').catch(() => {}),
    fetch(url + 'opaque', { mode: 'no-cors' }).catch(() => {}),
    element('img', { src: url + 'img' }),
    element('script', { src: url + 'script' }),
    new Promise((resolve) => (new WebSocket(url.replace('http', 'ws') + 'socket').onerror = resolve)),
    new Promise((resolve) => {
      const script = 'fetch("' + url + 'worker", { mode: "no-cors" }).catch(() => {}).then(() => postMessage(1))'
      new Worker(URL.createObjectURL(new Blob([script]))).onmessage = resolve
    }),
  ])
</script><body>`

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  local = `http://127.0.0.1:${port}/`
  pageServer.setProxyRoute((url) =>
    [...outside].some((place) => url.startsWith(place)) ? `http://127.0.0.1:${port}` : 'direct',
  )
  const endRuntime = await startRuntime()
  window = await openWindow()
  return async () => {
    await endRuntime()
    server.closeAllConnections()
    server.close()
  }
})
beforeEach(() => {
  visited = []
  return () => expect(failures.splice(0)).toEqual([])
})

async function show(url: string): Promise<(expression: string) => Promise<unknown>> {
  const site = await window.page.addSite({ url })
  await window.page.executeScript(`{
    document.querySelector('iframe')?.remove()
    document.body.append(Object.assign(document.createElement('iframe'), { src: '${site.address}' }))
  }`)
  await soon(() => expect(site.getState()).toMatchObject({ title: 'Page', isLoading: false }))
  const { send } = site as unknown as { send: PageHost['devtools']['send'] }
  return async (expression) => {
    const how = { awaitPromise: true, returnByValue: true }
    return (await send('Runtime.evaluate', { expression, ...how })).result.value
  }
}

const WAYS = ['fetch', 'frame', 'img', 'opaque', 'script', 'socket', 'worker']

it('keeps sites of the public web from this computer and its network', async () => {
  const run = await show(`${PUBLIC}page`)
  await run(`ask('${local}')`)
  await run(`ask('${PUBLIC}?redirect=${local}')`)
  expect(visited.filter((url) => url.startsWith(local))).toEqual([])
  expect(visited).toContain(`${PUBLIC}?redirect=${local}worker`)
})

const at = (host: string) => local.replace('127.0.0.1', host)

it('keeps them away also under a name of the public web', async () => {
  const run = await show(`${PUBLIC}page`)
  visited = []
  await run(`ask('${at('anybody.example.com')}')`)
  expect(visited).toEqual([])
})

it.each(['127.0.0.1', 'nas.example.com'])(
  'lets a site of this computer ask for what it wants, here %s',
  async (host) => {
    const run = await show(`${at(host)}page`)
    visited = []
    await run(`ask('${at(host)}')`)
    expect(visited.toSorted()).toEqual(WAYS.map((way) => at(host) + way))
  },
)

it('lets no site of the public web ask under its own name once that leads here', async () => {
  const site = at('turning.example.com')
  outside.add(site)
  const run = await show(`${site}page`)
  noteOutside('turning.example.com')
  outside.delete(site)
  visited = []
  await run(`ask('${site}')`)
  expect(visited).toEqual([])
})

it('lets no call into this computer or its network, which could carry whatever a site likes', async () => {
  const run = await show(`${PUBLIC}page`)
  visited = []
  const { port } = new URL(local)
  const server = { urls: `turn:127.0.0.1:${port}?transport=tcp`, username: 'words', credential: 'x' }
  await run(`(async () => {
    const call = new RTCPeerConnection({ iceServers: [${JSON.stringify(server)}] })
    const other = new RTCPeerConnection()
    call.createDataChannel('data')
    const isOver = new Promise((resolve) => (call.onicecandidate = ({ candidate }) => candidate ?? resolve()))
    const offer = await call.createOffer()
    await call.setLocalDescription(offer)
    await isOver
    await other.setRemoteDescription(offer)
    const answer = await other.createAnswer()
    const way = 'a=candidate:1 1 tcp 1518280447 127.0.0.1 ${port} typ host tcptype passive'
    await call.setRemoteDescription({ type: 'answer', sdp: answer.sdp + way + String.fromCharCode(13, 10) })
    await new Promise((resolve) => setTimeout(resolve, 1000))
  })()`)
  expect(visited).toEqual([])
})

it('leaves workers of the site and of the page around it at work', async () => {
  const work = `new Promise((resolve) => {
    new Worker(URL.createObjectURL(new Blob(['postMessage("here")']))).onmessage = ({ data }) => resolve(data)
  })`
  const run = await show(`${PUBLIC}page`)
  expect(await run(work)).toBe('here')
  expect(await window.page.executeScript(work)).toBe('here')
})

import { createSocket } from 'node:dgram'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { networkInterfaces } from 'node:os'

import { beforeAll, beforeEach, expect, it } from 'vitest'

import { failures, fixture, openWindow, soon, startRuntime } from '../fixtures/runtime'
import { type AppWindow, type GuestOptions, pageServer } from '../index'
import type { PageHost, Target } from '../windows/page'

/** A site on this computer, and at the same time the proxy through which everything goes that leaves it. */
const site = http.createServer((request, response) => {
  const url = new URL(request.url!, `http://${request.headers.host}`)
  visited.push(url.href)
  response.setHeader('Access-Control-Allow-Origin', '*')
  const to = url.searchParams.get('redirect')
  if (to) response.writeHead(302, { Location: to })
  response.end(`cookie: ${request.headers.cookie}`)
})
site.on('connect', (request, socket) => {
  visited.push(`tunnel to ${request.url}`)
  socket.destroy()
})
let visited: string[] = []
let port: number
let window: AppWindow

beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  port = (site.address() as AddressInfo).port
  pageServer.setProxyRoute(() => `http://127.0.0.1:${port}`)
  const endRuntime = await startRuntime()
  window = await openWindow()
  return async () => {
    await endRuntime()
    site.closeAllConnections()
    site.close()
  }
})
beforeEach(() => {
  visited = []
  return () => expect(failures.splice(0)).toEqual([])
})

/** Shows a guest that runs the script, and answers what it says. What it tells by itself is heard in `heard`. */
async function visit(script: string, options?: Omit<GuestOptions, 'html'>): Promise<unknown> {
  const html = `<!doctype html><body style="margin:0"><p style="height:300px">Hi</p><script>
    const attempt = async (action) => {
      try { return String(await action()) } catch (error) { return error.name }
    }
    const pause = () => new Promise((resolve) => setTimeout(resolve, 200))
    Promise.resolve((${script})()).then((said) => parent.postMessage({ said }, '*'))
  </script>`
  const address = await window.page.addGuest({ html, ...options })
  return show(address)
}

const show = (address: string): Promise<unknown> =>
  window.page.executeScript(`new Promise((resolve) => {
    window.heard = []
    document.querySelector('iframe')?.remove()
    const frame = Object.assign(document.createElement('iframe'), { src: '${address}', sandbox: 'allow-scripts' })
    frame.style = 'position:fixed;inset:0'
    onmessage = ({ data, source }) => {
      if (source !== frame.contentWindow) return
      if ('said' in data) resolve(data.said)
      else heard.push(data)
    }
    document.body.append(frame)
  })`)
const heard = () => window.page.executeScript<unknown[]>('heard')

it('shows a page that has no part in ours, and tells its height', async () => {
  const said = await visit(`async () => [
    typeof api, typeof pageTransport, origin, document.compatMode, window.open('about:blank'),
    document.featurePolicy.allowsFeature('microphone'),
    await attempt(() => document.cookie),
    await attempt(() => top.api),
    await attempt(() => top.location = 'about:blank'),
  ]`)
  const refused = Array(3).fill('SecurityError')
  expect(said).toEqual(['undefined', 'undefined', 'null', 'CSS1Compat', null, false, ...refused])
  await soon(async () => expect(await heard()).toContainEqual({ guest: 'height', value: 332 }))
})

it('lets a page remember things while it is shown', async () => {
  const said = await visit(`() => {
    const best = localStorage.getItem('best')
    localStorage.best = 7
    localStorage.setItem('name', 'Ada')
    localStorage.removeItem('gone')
    sessionStorage.clear()
    const { length, name } = localStorage
    return [best, localStorage.getItem('best'), length, name, Object.keys(localStorage), 'best' in sessionStorage]
  }`)
  expect(said).toEqual([null, '7', 2, 'Ada', ['best', 'name'], false])
})

/** Asks for the address in all the ways that a page has, and waits until they have failed or not. */
const ASK = `(url) => {
  const element = (name, values) => new Promise((resolve) => {
    const node = Object.assign(document.createElement(name), values)
    node.onload = node.onerror = () => resolve()
    document.head.append(node)
  })
  const line = (Kind, address) => new Promise((resolve) => {
    const line = new Kind(address)
    line.onopen = line.onerror = () => resolve(line.close())
  })
  const worker = (script) => new Promise((resolve) => {
    const worker = new Worker(URL.createObjectURL(new Blob([script])))
    worker.onmessage = worker.onerror = resolve
  })
  for (const rel of ['preconnect', 'dns-prefetch']) void element('link', { rel, href: url + rel })
  navigator.sendBeacon(url + 'beacon')
  return Promise.all([
    attempt(() => fetch(url + 'fetch')),
    attempt(() => fetch(url + 'opaque', { mode: 'no-cors' })),
    element('img', { src: url + 'img' }),
    element('script', { src: url + 'script' }),
    element('link', { rel: 'stylesheet', href: url + 'style' }),
    attempt(() => line(EventSource, url + 'events')),
    attempt(() => line(WebSocket, url.replace(/^http/, 'ws') + 'socket')),
    attempt(() => worker('fetch("' + url + 'worker", { mode: "no-cors" }).finally(() => postMessage(0))')),
    element('link', { rel: 'prefetch', href: url + 'prefetch' }),
    element('link', { rel: 'preload', as: 'image', href: url + 'preload' }),
  ])
}`

it('reaches nothing without a network', async () => {
  const addresses = [`http://127.0.0.1:${port}/`, 'http://93.184.216.34/', 'https://example.com/']
  await visit(`() => Promise.all(${JSON.stringify(addresses)}.map(${ASK}))`)
  expect(visited).toEqual([])
})

it('makes no calls, neither past the proxy nor through it', async () => {
  const udp = createSocket('udp4', () => visited.push('a packet'))
  await new Promise<void>((resolve) => udp.bind(0, resolve))
  const local = Object.values(networkInterfaces()).flatMap((all) => all ?? [])
  const servers: object[] = local
    .filter(({ family }) => family === 'IPv4')
    .map(({ address }) => ({ urls: `stun:${address}:${udp.address().port}` }))
  const urls = `turn:127.0.0.1:${port}?transport=tcp`
  servers.push({ urls, username: 'All that the page knows', credential: 'x' })
  const call = `(async () => {
    const call = new RTCPeerConnection({ iceServers: ${JSON.stringify(servers)} })
    call.createDataChannel('data')
    const isOver = new Promise((resolve) => (call.onicecandidate = ({ candidate }) => candidate ?? resolve()))
    await call.setLocalDescription(await call.createOffer())
    await isOver
    return 'called'
  })()`
  const attempt = `${call}.catch(({ name }) => name).then((said) => parent.postMessage({ said }, '*'))`
  const page = JSON.stringify(`<script>${attempt}</script>`).replace('</', String.raw`<\/`)
  for (const go of [
    attempt,
    `location = 'data:text/html,' + encodeURIComponent(${page})`,
    `location = URL.createObjectURL(new Blob([${page}], { type: 'text/html' }))`,
    `onmessage = ({ data }) => parent.postMessage(data, '*')
    document.body.append(Object.assign(document.createElement('iframe'), { srcdoc: ${page} }))`,
  ])
    expect([await visit(`() => { ${go}; return new Promise(() => {}) }`), visited]).toEqual([
      'ReferenceError',
      [],
    ])
  // Browsers take "<!-->" for a whole comment.
  for (const start of ['<!-->', '<!--->', '<!-- --!>']) {
    const address = await window.page.addGuest({ html: `${start}<script>${attempt}</script>-->` })
    expect([await show(address), visited]).toEqual(['ReferenceError', []])
  }
  udp.close()
})

it('reaches the public network alone, request by request', async () => {
  const local = ['127.0.0.1', 'localhost', '2130706433', '[::ffff:127.0.0.1]'].map(
    (host) => `http://${host}:${port}/`,
  )
  const own = ['http://test.localhost/', 'http://me.test.localhost/']
  const asked = new Set<string>()
  const mayRequest = (url: string) => Boolean(asked.add(url))
  await visit(`() => Promise.all(${JSON.stringify([...local, ...own])}.map(${ASK}))`, { mayRequest })
  expect(visited).toEqual([])
  expect(asked).toContain(`${local[0]}worker`)

  // Whoever knows how the guests' own road to the network looks gets no farther on it.
  await visit(`() => (${ASK})(location.href + '?to=${local[0]}')`, { mayRequest })
  expect(visited).toEqual([])

  const redirecting = `http://93.184.216.34/?redirect=${local[0]}`
  await visit(`() => (${ASK})('${redirecting}')`, { mayRequest })
  expect(visited).toContain(`${redirecting}img`)
  expect(visited.filter((url) => !url.startsWith(redirecting))).toEqual([])
})

it('reads what the public network allows everybody, without cookies', async () => {
  const read = `attempt(async () => (await fetch('http://93.184.216.34/?redirect=/there')).text())`
  expect(await visit(`() => ${read}`, { mayRequest: () => true })).toBe('cookie: undefined')
  expect(visited).toEqual(['http://93.184.216.34/?redirect=/there', 'http://93.184.216.34/there'])
  expect(await visit(`() => ${read}`, { mayRequest: (url) => !url.endsWith('/there') })).toBe('TypeError')
})

it('shows the files of its folder, where the application lets pages read them', async () => {
  const folder = fixture('pages')
  pageServer.setFileGuard((file) => !file.endsWith('thief.js'))
  const ask = (url: string) => `new Promise((resolve) => {
    const script = Object.assign(document.createElement('script'), { src: '${url}' })
    script.onload = () => resolve('there')
    script.onerror = () => resolve('refused')
    document.head.append(script)
  })`
  const asks = ['guest.js', './thief.js', '../bridge.js', '..%2fbridge.js'].map(ask)
  for (const mayRequest of [undefined, () => true]) {
    const said = await visit(`() => Promise.all([${asks.join()}])`, { folder, mayRequest })
    expect(said).toEqual(['there', 'refused', 'refused', 'refused'])
  }
  expect(visited).toEqual([])
})

const add = (html: string) => `document.body.insertAdjacentHTML('beforeend', '${html}')`
const ELSEWHERE = 'http://93.184.216.34/'
const WAYS_OUT = {
  'its own address': `location = '${ELSEWHERE}'`,
  'a page of ours': `location = 'http://test.localhost/index.html'`,
  'a form': `${add(`<form id=f action=${ELSEWHERE}>`)}, f.submit()`,
  'a frame': `${add('<iframe id=i></iframe>')}, i.contentWindow.location = '${ELSEWHERE}'`,
  'a refresh': add(`<meta http-equiv=refresh content=0;url=${ELSEWHERE}>`),
  'a download': `${add(`<a id=a download href=${ELSEWHERE}>`)}, a.click()`,
}
it.each(Object.entries(WAYS_OUT))('leads nowhere by %s', async (_, go) => {
  for (const mayRequest of [undefined, () => true]) {
    await visit(`() => { ${go}; return pause() }`, { mayRequest })
    expect(visited).toEqual([])
  }
  expect(await window.page.executeScript('document.title')).toBe('Page')
})

it('stays a guest on a page of its own making', async () => {
  const script = `
    fetch("${ELSEWHERE}")
    new Image().src = "http://127.0.0.1:${port}/"
    location = "${ELSEWHERE}there"
    setTimeout(() => parent.postMessage({ said: "here" }, "*"), 200)`
  for (const address of [
    `'data:text/html,' + html`,
    `URL.createObjectURL(new Blob([html], { type: 'text/html' }))`,
  ]) {
    const go = `() => {
      const html = '<script>' + ${JSON.stringify(script)} + '</' + 'script>'
      location = ${address}
      return new Promise(() => {})
    }`
    expect(await visit(go)).toBe('here')
    expect(visited.splice(0)).toEqual([])
    expect(await visit(go, { mayRequest: () => true })).toBe('here')
    expect(visited.splice(0)).toEqual([ELSEWHERE])
  }
})

it('tells which link was clicked, and none that only a script opens', async () => {
  const opened: string[] = []
  const html = `<body style="margin:0"><a href="${ELSEWHERE}link" style="display:block;height:99px">Link</a><script>
    open('${ELSEWHERE}script')
    document.querySelector('a').click()
    onload = () => parent.postMessage({ said: 'ready' }, '*')
  </script>`
  const address = await window.page.addGuest({ html, onLink: (url) => opened.push(url) })
  await show(address)
  const { devtools, sessionId } = await connectionOf(window)
  const click = async () => {
    for (const type of ['mousePressed', 'mouseReleased']) {
      const press = { type, x: 50, y: 50, button: 'left', clickCount: 1 }
      await devtools.send('Input.dispatchMouseEvent' as never, press as never, { sessionId })
    }
  }
  // A frame that was just loaded may not be on the screen yet, and the press goes to what was there before.
  await soon(async () => {
    if (opened.length === 0) await click()
    expect(opened[0]).toBe(`${ELSEWHERE}link`)
  })
  expect(new Set(opened).size).toBe(1)
  expect(visited).toEqual([])
})

async function connectionOf({ page }: AppWindow) {
  const { host, opened } = page as unknown as { host: PageHost; opened: { promise: Promise<Target> } }
  return { devtools: host.devtools, ...(await opened.promise) }
}

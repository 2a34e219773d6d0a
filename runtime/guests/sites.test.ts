import http from 'node:http'
import type { AddressInfo } from 'node:net'

import { beforeAll, beforeEach, expect, it } from 'vitest'

import { failures, next, openWindow, soon, startRuntime } from '../fixtures/runtime'
import type { AppWindow, Site, SiteOptions } from '../index'
import type { PageHost } from '../windows/page'
import { admit } from './sites'

const DATE = new Date(Date.now() + 86_400_000).toUTCString()

/** Refuses to be framed, and knows who has signed in by a cookie that no script can read. */
const server = http.createServer((request, response) => {
  const { pathname } = new URL(request.url!, 'http://site')
  asked.push(pathname)
  response.setHeader('Content-Type', 'text/html')
  response.setHeader('X-Frame-Options', 'DENY')
  response.setHeader('Content-Security-Policy', "frame-ancestors 'none'; object-src 'none'")
  if (pathname.startsWith('/login')) {
    response.setHeader('Set-Cookie', `login=yes; HttpOnly; Path=/; SameSite=Lax; Expires=${DATE}`)
    if (pathname === '/login-redirect') return response.writeHead(302, { Location: '/' }).end()
  }
  if (pathname === '/logout') response.setHeader('Set-Cookie', 'login=; HttpOnly; Path=/; Max-Age=0')
  if (pathname === '/who') return response.end(request.headers.cookie ?? 'nobody')
  if (pathname === '/window')
    return response.end(`<script>
      fetch('/login').then(() => { opener.postMessage('signed in', '*'); close() })
    </script>`)
  response.end(`<title>${pathname}</title><p>A word, and <b>wo</b>rd again.</p><a href="/next">Next</a>`)
})
let asked: string[] = []
let address: string
let window: AppWindow
let endRuntime: () => Promise<void>

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  endRuntime = await startRuntime()
  window = await openWindow()
  return async () => {
    await endRuntime()
    server.closeAllConnections()
    server.close()
  }
})
beforeEach(() => {
  asked = []
  return () => expect(failures.splice(0)).toEqual([])
})

const SANDBOX =
  'allow-scripts allow-same-origin allow-forms allow-popups allow-popups-to-escape-sandbox allow-modals allow-downloads'

type Shown = Site & { run: <T>(expression: string) => Promise<T> }

async function show(pathname = '/', options: Partial<SiteOptions> = {}): Promise<Shown> {
  const site = await window.page.addSite({ url: address + pathname, ...options })
  await window.page.executeScript(`{
    document.querySelector('iframe')?.remove()
    const frame = Object.assign(document.createElement('iframe'), { src: '${site.address}', sandbox: '${SANDBOX}' })
    frame.style = 'position:fixed;inset:0;width:100%;height:100%'
    document.body.append(frame)
  }`)
  const run = async <T>(expression: string): Promise<T> => {
    const { send } = site as unknown as { send: PageHost['devtools']['send'] }
    const how = { awaitPromise: true, returnByValue: true, userGesture: true }
    const { result, exceptionDetails } = await send('Runtime.evaluate', { expression, ...how })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description)
    return result.value as T
  }
  await soon(() => expect(site.getState()).toMatchObject({ url: address + pathname, isLoading: false }))
  return Object.assign(site, { run })
}
const who = `fetch('/who').then((answer) => answer.text())`

it('keeps a login in a site that wants no frame', async () => {
  const site = await show('/login')
  expect(await site.run(who)).toBe('login=yes')
  await site.run(`fetch('/logout')`)
  expect(await site.run(who)).toBe('nobody')
  await site.run(`fetch('/login-redirect')`)
  expect(await site.run(who)).toBe('login=yes')
  await site.run(`document.cookie = 'theme=dark; SameSite=Lax; path=/'`)
  expect(await site.run(`document.cookie`)).toBe('theme=dark')
  expect(await site.run(who)).toContain('theme=dark')
})

it('goes back and forward by itself, and finds words', async () => {
  const site = await show('/')
  const at = (pathname: string) =>
    soon(() =>
      expect(site.getState()).toMatchObject({ url: address + pathname, title: pathname, isLoading: false }),
    )
  await at('/')
  await site.run(`document.querySelector('a').click()`)
  await at('/next')
  expect(site.getState()).toMatchObject({ canGoBack: true, canGoForward: false })
  await site.run(`history.pushState('', '', '/inner')`)
  await soon(() => expect(site.getState().url).toBe(`${address}/inner`))
  await site.go(-1)
  await at('/next')
  await site.go(-1)
  await at('/')
  expect(site.getState()).toMatchObject({ canGoBack: false, canGoForward: true })
  await site.go(1)
  await at('/next')

  expect(await site.find('WORD')).toEqual({ count: 2, current: 1 })
  expect(await site.find('WORD')).toEqual({ count: 2, current: 2 })
  expect(await site.find('WORD')).toEqual({ count: 2, current: 1 })
  expect(await site.find('WORD', -1)).toEqual({ count: 2, current: 2 })
  expect(await site.find('word  again')).toEqual({ count: 1, current: 1 })
  expect(await site.find('')).toEqual({ count: 0, current: 0 })
})

it('has its sign-in window, and opens no other', async () => {
  const site = await show('/')
  const links: string[] = []
  await site.run(`fetch('/logout')`)
  site.on('link', (url) => links.push(url))
  const opened = next<AppWindow>(site, 'window-opened')
  const said = site.run(`new Promise((resolve) => {
    onmessage = async ({ data, source }) => resolve([data, source === child, (await ${who}).includes('login=yes')])
    window.child = open('/window', 'login', 'width=400,height=400')
  })`)
  const child = await opened
  expect(await said).toEqual(['signed in', true, true])
  await soon(() => expect(child.isDestroyed()).toBe(true))

  expect(await site.run(`open('/elsewhere')`)).toBeNull()
  await soon(() => expect(links).toEqual([`${address}/elsewhere`]))
  expect(asked).not.toContain('/elsewhere')
})

const OURS = 'http://test.localhost/index.html'

it('reaches nothing of the page around it', async () => {
  const site = await show('/')
  const attempts = await site.run(`(async () => {
    const attempt = async (action) => {
      try { return String(await action()) } catch (error) { return error.name }
    }
    const ours = ${JSON.stringify(OURS)}
    const framed = () => new Promise((resolve) => {
      const frame = Object.assign(document.createElement('iframe'), { src: ours })
      frame.onload = () => resolve(frame.contentDocument?.title ?? 'closed')
      document.body.append(frame)
    })
    return [
      typeof api, typeof pageTransport, typeof tellHost,
      await attempt(() => parent.api),
      await attempt(() => top.document),
      await attempt(() => { top.location = 'about:blank' }),
      await attempt(() => fetch(ours)),
      await attempt(() => fetch('http://test.localhost/-/x/messages')),
      await attempt(framed),
      await attempt(() => Notification.requestPermission()),
      document.featurePolicy.allowsFeature('microphone'),
      await attempt(() => new Promise((_, fail) => navigator.geolocation.getCurrentPosition(fail, ({ code }) => fail({ name: code })))),
    ]
  })()`)
  expect(attempts).toEqual([
    'undefined',
    'undefined',
    'undefined',
    'SecurityError',
    'SecurityError',
    'SecurityError',
    'TypeError',
    'TypeError',
    'closed',
    'denied',
    false,
    1,
  ])
  expect(await window.page.executeScript('document.title')).toBe('Page')
})

it.each([OURS, 'file:///etc/passwd', 'example-program:do'])('never shows %s', async (url) => {
  const site = await show('/')
  await site.run(`{ location = ${JSON.stringify(url)} }`).catch(() => {})
  await site.run(`window.child = open(${JSON.stringify(url)}, '', 'width=300,height=300')`).catch(() => {})
  await soon(async () => expect(await site.run('!child || child.closed')).toBe(true))
  expect(await site.run('document.title')).toBe('/')
  expect(site.getState().url).toBe(`${address}/`)
})

it.each([
  ['DENY', '', true, ''],
  [
    '',
    "default-src 'self'; frame-ancestors 'none'; img-src *",
    true,
    "default-src 'self'; frame-ancestors OURS; img-src *",
  ],
  // Frames of the site: whom it has refused itself, it goes on refusing.
  ['DENY', '', false, 'X'],
  ['sameorigin', '', false, "frame-ancestors 'self' OURS"],
  ['', "frame-ancestors 'none'", false, "frame-ancestors 'none'"],
  ['', "frame-ancestors 'self' https://a.example", false, "frame-ancestors 'self' https://a.example OURS"],
])('shows a page with %j and %j around it (outermost: %s)', (frameOptions, policy, isOutermost, expected) => {
  const headers = [
    { name: 'X-Frame-Options', value: frameOptions },
    { name: 'content-security-policy', value: policy },
  ].filter(({ value }) => value)
  const said = admit(headers, 'OURS', isOutermost).map(({ name, value }) => (/^x/i.test(name) ? 'X' : value))
  expect(said.join()).toBe(expected)
})

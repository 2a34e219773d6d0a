import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import http from 'node:http'
import net, { type AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'

import { afterEach, beforeAll, expect, it, onTestFinished, vi } from 'vitest'

import { failures, fixture, next, openWindow, PAGE, profile, soon, startRuntime } from '../fixtures/runtime'
import { releaseSingleInstanceLock } from '../instance'
import { app, type AppWindow, createWindow, messages, type MessageEvent } from '../index'
import type { BrowserPage, PageHost, Target } from './page'

const HOME = pathToFileURL(PAGE).href
const site = http.createServer((request, response) => {
  response.setHeader('Content-Type', 'text/html')
  if (request.url!.startsWith('/sign-in')) {
    response.setHeader('Cross-Origin-Opener-Policy', 'same-origin')
    response.setHeader('Set-Cookie', `${request.url!.slice(1)}=yes`)
    if (request.url === '/sign-in') return response.writeHead(302, { Location: '/sign-in-done' }).end()
    response.write(
      `<a href="/terms" target="_blank">Terms</a><script>opener.postMessage(document.cookie, '*')</script>`,
    )
  }
  response.end(`<title>${request.url}</title>`)
})
let foreign: string

beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  foreign = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  const endRuntime = await startRuntime()
  return async () => {
    await endRuntime()
    site.close()
  }
})

const bridged = { webPreferences: { bridge: fixture('bridge.js') } }
const open: AppWindow[] = []
async function freshWindow(...args: Parameters<typeof openWindow>): Promise<AppWindow> {
  const window = await openWindow(...args)
  open.push(window)
  return window
}
afterEach(() => {
  for (const window of open.splice(0)) window.destroy()
  expect(failures.splice(0)).toEqual([])
})

it('gives a page its bridge before the first script, and the page knows nothing else', async () => {
  const { page } = await freshWindow()
  const state = await page.executeScript('[atFirstScript, typeof pageTransport, location.origin]')
  expect(state).toEqual(['object', 'undefined', 'http://test.localhost'])
  expect(page.getURL()).toBe(HOME)
})

/** Until the end of the test, also of one that fails: it may be tried again. */
const handle = (...handler: Parameters<typeof messages.handle>): void =>
  onTestFinished(messages.handle(...handler))

it('carries values of all kinds both ways', async () => {
  const { page } = await freshWindow()
  const heard = vi.fn((_event: MessageEvent, value: { at: Date; bytes: Uint8Array }) => ({
    ...value,
    size: value.bytes.length,
    missing: undefined,
  }))
  handle('echo', heard)
  const answer = await page.executeScript<string>(`(async () => {
    const reply = await api.invoke('echo', { at: new Date(5), bytes: new Uint8Array(1_000_000).fill(7) })
    return [reply.at.getTime(), reply.bytes[999_999], reply.size, 'missing' in reply].join()
  })()`)
  expect(answer).toBe('5,7,1000000,true')
  const [event, value] = heard.mock.calls[0]!
  expect(value.bytes).toEqual(new Uint8Array(1_000_000).fill(7))
  expect(event).toMatchObject({ sender: page, senderFrame: { url: HOME, parent: null } })
})

it('tells the page why a request failed', async () => {
  const { page } = await freshWindow()
  handle('fail', () => Promise.reject(new RangeError('Too much')))
  const failure = (channel: string) =>
    page.executeScript(
      `api.invoke('${channel}').catch((error) => [error instanceof RangeError, error.message])`,
    )
  expect(await failure('fail')).toEqual([true, 'Too much'])
  expect(await failure('nowhere')).toEqual([false, 'Nobody answers on the channel "nowhere"'])
})

it('pushes to the right window in order, also before its page listens', async () => {
  const [first, second] = [createWindow(bridged), createWindow(bridged)]
  open.push(first, second)
  const load = (window: AppWindow) => window.page.loadFile(fixture('pages/listener.html'))
  const loaded = Promise.all([load(first), load(second)])
  for (let count = 0; count < 100; count++) first.page.send('count', count)
  second.page.send('count', 'other')
  await loaded
  const heard = (window: AppWindow) => window.page.executeScript<unknown[]>('heard')
  await soon(async () => expect(await heard(first)).toHaveLength(100))
  expect(await heard(first)).toEqual(Array.from({ length: 100 }, (_, count) => count))
  await soon(async () => expect(await heard(second)).toEqual(['other']))
})

it('loses nothing when the line to a page breaks', async () => {
  const { page } = await freshWindow()
  await page.loadFile(fixture('pages/listener.html'))
  handle('double', (_event, value: number) => value * 2)
  const cutLine = () => (page as BrowserPage)['admission']!.connection['socket']?.terminate()
  const answers = page.executeScript<number[]>(`(async () => {
    const answers = []
    for (let number = 0; number < 300; number++) answers.push(await api.invoke('double', number))
    return answers
  })()`)
  for (let count = 0; count < 300; count++) {
    if (count % 100 === 50) cutLine()
    page.send('count', count)
    if (count % 10 === 0) await delay(5)
  }
  expect(await answers).toEqual(Array.from({ length: 300 }, (_, number) => number * 2))
  const heard = Array.from({ length: 300 }, (_, count) => count)
  await soon(async () => expect(await page.executeScript('heard')).toEqual(heard))
})

it('asks before a close by the window itself, and keeps the window when refused', async () => {
  const window = await freshWindow()
  const asked = vi.fn((request: { prevent(): void }) => request.prevent())
  const stop = window.on('close', asked)
  const byUser = () => window.page.executeScript('void setTimeout(() => close())')
  await byUser()
  await soon(() => expect(asked).toHaveBeenCalledTimes(1))
  window.close()
  expect(asked).toHaveBeenCalledTimes(2)
  expect(await window.page.executeScript('document.title')).toBe('Page')
  stop()
  const closed = next(window, 'closed')
  await byUser()
  await closed
  expect(window.isDestroyed()).toBe(true)
})

it('tells of a close also when the browser has not asked', async () => {
  const window = await freshWindow()
  const told: string[] = []
  for (const event of ['close', 'closed'] as const) window.on(event, () => told.push(event))
  const { host, opened } = window.page as unknown as { host: PageHost; opened: { promise: Promise<Target> } }
  await host.devtools.send('Target.closeTarget', await opened.promise)
  await soon(() => expect(told).toEqual(['close', 'closed']))
})

it('hears the last words of a page that closes', async () => {
  const window = await freshWindow()
  const heard = vi.fn()
  messages.on('bye', heard)
  const stop = messages.handle('hello', () => {})
  await window.page.executeScript(`addEventListener('pagehide', () => api.send('bye', 'draft'))`)
  await window.page.executeScript(`api.invoke('hello')`) // Its connection may open later than the page.
  stop()
  // They come another way than the news that the window is gone, and here they take longer.
  onTestFinished(() => signalProcesses(NETWORK, 'SIGCONT')) // Else no later window would open.
  signalProcesses(NETWORK, 'SIGSTOP')
  window.close()
  await next(window, 'closed')
  signalProcesses(NETWORK, 'SIGCONT')
  await app.whenHeard()
  expect(heard).toHaveBeenCalledExactlyOnceWith(expect.anything(), 'draft')
})

it.each(['user', 'program'])('lets a page store everything before the %s closes it', async (who) => {
  const window = await freshWindow()
  const stored = vi.fn()
  handle('look', () => {})
  handle('store', (_event, text: string) => stored(text.length))
  await window.page.executeScript(`{
    const field = document.body.appendChild(document.createElement('input'))
    field.onblur = async () => {
      await api.invoke('look')
      await api.invoke('store', 'x'.repeat(3_000_000))
    }
    field.focus()
  }`)
  if (who === 'user') void window.page.executeScript('void setTimeout(() => close())')
  else void app.closeWindows()
  await next(window, 'closed')
  expect(stored).toHaveBeenCalledWith(3_000_000)
})

it('knows when everything is done that pages have asked for, also those that are gone', async () => {
  const window = await freshWindow()
  const [asked, done] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const isDone = vi.fn()
  handle('store', async () => {
    asked.resolve()
    await done.promise
    isDone()
  })
  await window.page.executeScript(`void api.invoke('store')`)
  await asked.promise
  window.destroy()
  const heard = app.whenHeard()
  done.resolve()
  await heard
  expect(isDone).toHaveBeenCalled()
})

it('knows a close from a reload and from a step within the page', async () => {
  const window = await freshWindow()
  const asked = vi.fn()
  window.on('close', (request) => {
    request.prevent()
    asked()
  })
  const byPage = () => void window.page.executeScript('location.reload()')
  const bySomebodyElse = () => {
    // The page goes on in its history meanwhile, as a page does that is just starting.
    const steps = `setInterval(() => { for (let i = 0; i < 50; i++) history.replaceState(i, '') })`
    void window.page.executeScript(steps).then(() => (window.page as BrowserPage).command('Page.reload'))
  }
  for (const reload of [() => window.page.reload(), byPage, bySomebodyElse, bySomebodyElse, bySomebodyElse]) {
    const loaded = next(window.page, 'did-finish-load')
    reload()
    await loaded
    expect(await window.page.executeScript('atFirstScript')).toBe('object')
  }
  expect(asked).not.toHaveBeenCalled()
  await window.page.executeScript(`history.pushState(null, '', '#part')`)
  await (window.page as BrowserPage).command('Page.close')
  await soon(() => expect(asked).toHaveBeenCalledOnce())
})

it('lets the application refuse to leave the page, and hands over addresses that are no pages', async () => {
  const { page } = await freshWindow()
  const asked: string[] = []
  page.on('will-navigate', ({ url, prevent }) => {
    asked.push(url)
    if (!url.startsWith('file:')) prevent()
  })
  await page.executeScript(`location.href = '${foreign}/away'`)
  await soon(() => expect(asked).toEqual([`${foreign}/away`]))
  await page.executeScript(`location.href = 'mailto:someone@example.com'`)
  await soon(() => expect(asked[1]).toBe('mailto:someone@example.com'))
  expect(await page.executeScript('document.title')).toBe('Page')

  const left = next(page, 'did-navigate')
  await page.executeScript(`location.href = 'frames.html'`)
  expect(await left).toEqual({ url: HOME.replace('index', 'frames') })
})

it('opens new windows only when the application allows them', async () => {
  const { page } = await freshWindow()
  const asked: string[] = []
  page.setWindowOpenHandler(({ url }) => {
    asked.push(url)
    return url.endsWith('/yes') ? 'allow' : 'deny'
  })
  const opened = vi.fn()
  const stop = app.on('page-created', opened)
  const openByScript = (url: string) => page.executeScript(`Boolean(window.open('${url}'))`)
  const click = (url: string) =>
    page.executeScript(`{
      const link = Object.assign(document.createElement('a'), { href: '${url}', target: '_blank' })
      document.body.append(link)
      link.click()
    }`)
  expect(await openByScript(`${foreign}/no`)).toBe(false)
  await click(`${foreign}/no-link`)
  expect(opened).not.toHaveBeenCalled()
  expect(await openByScript(`${foreign}/yes`)).toBe(true)
  await soon(() => expect(opened).toHaveBeenCalledTimes(1))
  expect(asked).toEqual([`${foreign}/no`, `${foreign}/no-link`, `${foreign}/yes`])
  stop()
})

it('lets a sign-in page talk to its opener whatever it forbids, and opens nothing further', async () => {
  const { page } = await freshWindow()
  page.setWindowOpenHandler(() => 'allow')
  const opened = next<AppWindow>(page, 'window-opened')
  const answer = page.executeScript(`new Promise((resolve) => {
    onmessage = ({ data, source }) => resolve([data, source === child])
    const child = open('${foreign}/sign-in', 'oauth', 'width=720,height=720')
  })`)
  const child = await opened
  open.push(child)
  const asked = vi.fn(() => 'deny' as const)
  child.page.setWindowOpenHandler(asked)
  expect(await answer).toEqual(['sign-in=yes; sign-in-done=yes', true])
  const title = `${new URL(foreign).host} – /sign-in-done`
  await soon(async () => expect(await child.page.executeScript('document.title')).toBe(title))
  await child.page.executeScript(`document.querySelector('a').click()`)
  await soon(() => expect(asked.mock.calls).toEqual([[{ url: `${foreign}/terms`, isDialog: false }]]))
})

it('tells of a page that crashes, and loads it again', async () => {
  const { page } = await freshWindow()
  const crashed = next(page, 'crashed')
  signalProcesses('--type=renderer', 'SIGKILL')
  expect(await crashed).toMatchObject({ reason: expect.stringMatching(/crash|kill/) })
  const loaded = next(page, 'did-finish-load')
  page.reload()
  await loaded
  expect(await page.executeScript('atFirstScript')).toBe('object')
})

it("goes on when the browser's network process has died", async () => {
  const { page } = await freshWindow()
  handle('ping', () => 'pong')
  signalProcesses(NETWORK, 'SIGKILL')
  expect(await page.executeScript(`api.invoke('ping')`)).toBe('pong')
})

it('says when a page cannot be loaded', async () => {
  const { page } = await freshWindow()
  for (const url of ['http://127.0.0.1:9/', 'https://127.0.0.1:9/']) {
    const failed = next(page, 'did-fail-load')
    await expect(page.loadURL(url)).rejects.toThrow(url)
    expect(await failed).toMatchObject({ url })
  }
  await expect(page.loadFile('/nowhere.html')).rejects.toThrow('ENOENT')
})

it('tells the page where a picked file lies', async () => {
  const { page } = await freshWindow()
  await page.executeScript(
    `document.body.append(Object.assign(document.createElement('input'), { type: 'file' }))`,
  )
  const { result } = await (page as BrowserPage).command('Runtime.evaluate', {
    expression: `document.querySelector('input')`,
  })
  const picked = { files: [PAGE], objectId: result.objectId! }
  await (page as BrowserPage).command('DOM.setFileInputFiles', picked)
  const paths = `Promise.all([document.querySelector('input').files[0], new File([], 'made up')].map(api.pathOf))`
  expect(await page.executeScript(paths)).toEqual([PAGE, ''])
})

it('refuses messages from frames, whoever wrote them', async () => {
  const { page } = await freshWindow()
  await page.loadFile(fixture('pages/frames.html'))
  expect(await page.executeScript('[typeof api, typeof own.contentWindow.api]')).toEqual([
    'object',
    'undefined',
  ])
  // Even with the address of its parent in hand, a frame of another origin gets nowhere.
  const answers = await page.executeScript<string[]>(`new Promise((resolve) => {
    const frame = document.createElement('iframe')
    frame.sandbox = 'allow-scripts'
    frame.src = 'thief.html#' + encodeURIComponent(api.bytesAddress('anything'))
    onmessage = ({ data }) => resolve(data)
    document.body.append(frame)
  })`)
  expect(answers).toEqual(['no message', 'no bytes'])
})

it('zooms all pages alike, and follows the user', async () => {
  const windows = [await freshWindow(), await freshWindow()]
  const scales = () => Promise.all(windows.map(({ page }) => page.executeScript<number>('devicePixelRatio')))
  const heard = vi.fn()
  const stop = app.on('zoom-changed', heard)
  app.setZoomFactor(1.5)
  await soon(async () => expect(await scales()).toEqual([1.5, 1.5]))
  windows.push(await freshWindow())
  app.setZoomFactor(1)
  await soon(async () => expect(await scales()).toEqual([1, 1, 1]))
  expect(heard).not.toHaveBeenCalled()

  const { host, opened } = windows[0]!.page as unknown as {
    host: PageHost
    opened: { promise: Promise<Target> }
  }
  await host.zoom['apply'](await opened.promise, 1.25) // As by Ctrl and the wheel.
  await soon(() => expect(heard.mock.calls).toEqual([[1.25]]))
  stop()
  app.setZoomFactor(1)
  await soon(async () => expect(await scales()).toEqual([1, 1, 1]))
})

it('knows its size, state and focus, and tells of changes', async () => {
  const [window, other] = [await freshWindow({ ...bridged, width: 640, height: 480 }), await freshWindow()]
  const told: string[] = []
  for (const event of ['maximize', 'unmaximize', 'resize', 'blur', 'hide'] as const) {
    window.on(event, () => told.push(event))
  }
  expect(window.getBounds()).toMatchObject({ width: 640, height: 480 })
  window.focus()
  other.focus()
  expect([window.isFocused(), other.isFocused()]).toEqual([false, true])
  window.maximize()
  expect(window.isMaximized()).toBe(true)
  window.unmaximize()
  window.setBounds({ width: 700 })
  expect(window.getNormalBounds()).toMatchObject({ width: 700, height: 480 })
  await soon(async () => expect(await window.page.executeScript('outerWidth')).toBe(700))
  window.hide()
  expect(window.isVisible()).toBe(false)
  expect(told).toEqual(['blur', 'maximize', 'unmaximize', 'resize', 'hide'])
})

const NETWORK = 'network.mojom.NetworkService'

/** Kills a part of the browser, as the system does when memory runs out, or has it wait. */
function signalProcesses(kind: string, signal: NodeJS.Signals): void {
  const processes = execFileSync('ps', ['-eo', 'pid,args']).toString().split('\n')
  const own = processes.filter((line) => line.includes(kind) && line.includes(profile))
  for (const line of own) process.kill(Number.parseInt(line), signal)
}

it.skipIf(process.platform === 'win32')('leaves nothing to do to a program that is ending', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'ending-'))
  await app.requestSingleInstanceLock(folder)
  const start = async () => {
    const socket = net.connect(path.join(folder, 'SingletonSocket'))
    socket.write('{"argv":[],"workingDirectory":"/"}\n')
    return text(socket)
  }
  void app.closeWindows()
  expect(await start()).toBe('ending')
  releaseSingleInstanceLock()
  rmSync(folder, { recursive: true, force: true })
})

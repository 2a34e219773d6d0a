import { setTimeout as delay } from 'node:timers/promises'

import type { Browser } from '../browser/browser'
import type { DevTools } from '../browser/devtools'
import { isClickInDock, isForUsersBrowser } from '../browser/macRequests'
import type { Events, TargetInfo } from '../browser/protocol'
import { connectX11, type X11 } from '../desktop/x11/index'
import { Emitter } from '../emitter'
import { reportError } from '../errors'
import { Guests } from '../guests/guests'
import type { Gate } from '../server/gate'
import type { AppWindow, Page, Rectangle, WindowOptions } from '../types'
import type { BrowserPage, PageHost, Target } from './page'
import { BrowserWindow } from './window'
import { Zoom } from './zoom'

export interface DeskOptions {
  browser: Browser
  gate: Gate
  headless: boolean
  environment: Record<string, string | undefined>
  traceHangs: boolean
  /** Windows that we didn't open stay: another client of the browser works with them. */
  keepsStrangers: boolean
  /** Asks the user. */
  chooseFiles(endings: string[], isMultiple: boolean, window: AppWindow): Promise<string[]>
}

/** A window as the window system knows it. */
export interface NativeWindow {
  x11: X11
  id: number
}

/** What a window asks of the browser to come into being. */
interface WindowOrder {
  url: string
  bounds: Partial<Rectangle>
  /** It is not to be seen yet. */
  isHidden: boolean
  /** Its colour before there is a page, as 0xffrrggbb. */
  ground: number | undefined
  take(target: Target): void
}

const OPEN_PATIENCE_MS = 15_000
const NATIVE_PATIENCE_MS = 3_000
const REMIND_MS = 1_000
/** How the browser calls its windows without tabs and address bar. */
const APP_WINDOW = 'pop-up'

/** Where the windows lie. It gives each new window of the browser to its owner and watches what pages load. */
export class Desk implements PageHost {
  readonly events = new Emitter<{
    'page-created': Page
    'zoom-changed': number
    downloaded: string
    /** Somebody has clicked on the icon of the browser. */
    reopened: undefined
  }>()
  readonly devtools: DevTools
  readonly gate: Gate
  readonly guests: Guests
  readonly environment: Record<string, string | undefined>
  readonly traceHangs: boolean
  readonly headless: boolean
  readonly zoom: Zoom
  readonly chooseFiles: DeskOptions['chooseFiles']

  private readonly windows = new Set<BrowserWindow>()
  private readonly windowOf = new Map<string, BrowserWindow>()
  private remindedAt = -Infinity
  private opening: Promise<unknown>
  /** The window that is being opened. */
  private claim: { take(target: Target): void; settled: Promise<unknown> } | null = null

  constructor(private readonly options: DeskOptions) {
    const { browser, gate, environment, traceHangs, headless } = options
    this.devtools = browser.devtools
    this.gate = gate
    this.guests = new Guests(browser.devtools, gate.guests, gate.addresses.origin)
    this.environment = environment
    this.traceHangs = traceHangs
    this.headless = headless
    this.chooseFiles = options.chooseFiles
    this.zoom = new Zoom(this.devtools, browser.profile, (factor) => this.events.emit('zoom-changed', factor))
    const prepared = this.start()
    // Nobody needs what is permitted before the first window is there. The browser itself tells why it has ended.
    prepared.then(() => this.permitOwnPages()).catch(() => {})
    // Without a desktop the order for the first window goes the same way, and the browser takes one after the other.
    this.opening = headless ? Promise.resolve() : prepared
    void browser.ended.then(() => {
      for (const window of this.windows) window.vanish()
    })
  }

  /** What must be in place before the first window opens. */
  private async start(): Promise<void> {
    const { devtools } = this
    devtools.on('Target.attachedToTarget', (event) => this.receive(event))
    devtools.on('Target.detachedFromTarget', ({ targetId = '' }) => this.windowOf.get(targetId)?.leave())
    devtools.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.windowOf.get(targetId)?.page.fail(status, errorCode),
    )
    devtools.on('Browser.downloadProgress', ({ state, filePath }) => {
      if (state === 'completed' && filePath) this.events.emit('downloaded', filePath)
    })
    devtools.on('Fetch.authRequired', (event) => this.answerProxyLogin(event))
    this.gate.onRefused = () => this.remindBrowser()
    this.gate.beforeDocument = () =>
      Promise.all([...this.windowOf.values()].map(({ page }) => page.prepared.promise))
    devtools.on('Fetch.requestPaused', (event, session) => {
      if (!session) void this.decideNavigation(event) // Else it is for whoever watches a single page.
    })
    const filter = [{ type: 'page' }]
    await Promise.all([
      devtools.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true }),
      devtools.send('Fetch.enable', { handleAuthRequests: true, patterns: [{ resourceType: 'Document' }] }),
      devtools.send('Target.setDiscoverTargets', { discover: true, filter }),
      devtools.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter,
      }),
      // The first window would have to wait for it.
      this.headless ? null : this.reachX11(),
    ])
  }

  /** They may do so without the browser asking the person. */
  private async permitOwnPages(): Promise<void> {
    const { origin } = this.gate.addresses
    const permit = (name: string) =>
      this.devtools.send('Browser.setPermission', { origin, permission: { name }, setting: 'granted' })
    // A browser that doesn't know of one has nothing to ask.
    await Promise.allSettled(['local-fonts', 'clipboard-read'].map(permit))
  }

  createWindow(options: WindowOptions, target?: Target): BrowserWindow {
    const window = new BrowserWindow(this, options, target)
    this.windows.add(window)
    this.events.emit('page-created', window.page)
    return window
  }

  /** For all pages of the application. */
  setZoomFactor(factor: number): void {
    this.zoom.set(factor)
    this.findOwnPage()?.correctZoom()
  }

  /** Asks all windows; false as soon as one refuses. */
  async closeAll(): Promise<boolean> {
    for (const window of this.windows) {
      if (!(await window.tryClose())) return false
    }
    return true
  }

  /** At once and without asking, but each page has its last word. */
  async endAll(): Promise<void> {
    await Promise.all([...this.windows].map((window) => window.tryClose()))
  }

  /** For what the browser does only for a page. */
  findOwnPage(): BrowserPage | undefined {
    return [...this.windows].find((window) => window.page.isOwn())?.page
  }

  // ---- for the windows themselves -----------------------------------------------------------------------

  /** One after the other: nothing but the order tells which new window is whose. */
  open(order: WindowOrder): Promise<NativeWindow | null> {
    const opened = this.opening.then(async () => {
      const open = () => this.openInBrowser(order)
      const x11 = this.headless ? null : await this.reachX11()
      if (!x11) return open().then(() => null)
      const { pid } = this.options.browser
      // Pages open windows too, which are not to be taken for the one that is ordered here.
      const newest = this.windowOf.size > 0 ? await x11.findWindow({ pid }) : null
      let id: number | null = null
      const expected = { pid, role: APP_WINDOW }
      if (order.isHidden) id = await x11.hideNext(expected, open, order.ground)
      else if (order.ground) await x11.colorNext(expected, order.ground, open)
      else await open()
      id ??= await this.findNative(x11, newest ?? 0)
      return id === null ? null : { x11, id }
    })
    this.opening = opened.catch(() => {}) // The window reports it; the next one opens all the same.
    return opened
  }

  register({ targetId }: Target, window: BrowserWindow): void {
    this.windowOf.set(targetId, window)
  }

  forget(window: BrowserWindow, target: Target | null): void {
    this.windows.delete(window)
    if (target) this.windowOf.delete(target.targetId)
  }

  /** Closes a window of the browser without asking. */
  dismiss({ targetId, sessionId }: Target): void {
    // Closed while it waits for us, it would keep the page that asked for it waiting as well.
    this.devtools.send('Runtime.runIfWaitingForDebugger', undefined, { sessionId }).catch(() => {})
    this.devtools.send('Target.closeTarget', { targetId }).catch(() => {}) // Gone already is as good.
  }

  /** Without a desktop nobody else takes the focus from a window. */
  noteFocus(focused: BrowserWindow): void {
    if (!this.headless) return
    for (const window of this.windows) if (window !== focused) window.setFocused(false)
  }

  // ---- between the windows and the browser --------------------------------------------------------------

  private async openInBrowser({ url, bounds, take }: WindowOrder): Promise<void> {
    const claimed = Promise.withResolvers<void>()
    const settled = claimed.promise.catch(() => {})
    const timer = setTimeout(
      () => claimed.reject(new Error('The browser opened no window')),
      OPEN_PATIENCE_MS,
    )
    this.claim = {
      settled,
      take: (target) => {
        this.claim = null
        take(target)
        claimed.resolve()
      },
    }
    try {
      await Promise.all([this.order(url, bounds), claimed.promise])
    } finally {
      clearTimeout(timer)
      this.claim = null
    }
  }

  private async order(url: string, { x, y, width, height }: Partial<Rectangle>): Promise<void> {
    if (!this.headless) return this.options.browser.openAppWindow(url)
    await this.devtools.send('Target.createTarget', { url, newWindow: true, left: x, top: y, width, height })
  }

  /** The first window of the browser that is newer than `newest`. */
  private async findNative(x11: X11, newest: number): Promise<number | null> {
    for (const giveUpAt = Date.now() + NATIVE_PATIENCE_MS; Date.now() < giveUpAt; await delay(10)) {
      const id = await x11.findWindow({ pid: this.options.browser.pid })
      if (id !== null && id > newest) return id
    }
    return null
  }

  /** Windows that the browser can show and we can't reach still serve, as they do on other systems. */
  private async reachX11(): Promise<X11 | null> {
    try {
      return await connectX11()
    } catch (error) {
      reportError(error, 'reaching the X server')
      return null
    }
  }

  private receive({ sessionId, targetInfo }: Events['Target.attachedToTarget']): void {
    if (targetInfo.type !== 'page') return // Somebody here asked for it.
    const target = { sessionId, targetId: targetInfo.targetId }
    const opener = this.windowOf.get(targetInfo.openerId ?? '')
    const site = this.guests.sites.find(targetInfo.openerFrameId)
    if (site) {
      if (site.mayKeepWindow(this.gate.addresses.origin))
        site.adopt(this.createWindow({ isForeign: true }, target))
      else this.dismiss(target)
    } else if (opener) {
      if (opener.page.mayKeepWindow())
        opener.page.adopt(this.createWindow({ isForeign: opener.page.isForeign }, target))
      else this.dismiss(target)
    } else if (this.claim) {
      this.claim.take(target)
    } else if (this.isStranger(targetInfo)) {
      this.dismiss(target)
      if (isForUsersBrowser(targetInfo)) this.options.browser.openForUser(targetInfo.url)
      if (isClickInDock(targetInfo)) this.events.emit('reopened', undefined)
    } else {
      this.devtools.send('Runtime.runIfWaitingForDebugger', undefined, { sessionId }).catch(() => {})
    }
  }

  /**
   * Shortcuts of the browser open windows of its own, which have no place in an application: it takes Ctrl+N as long as
   * no page is there to take it. No client asks for its page of new tabs.
   */
  private isStranger({ url }: TargetInfo): boolean {
    return /^\w+:\/\/newtab\//.test(url) || (!url.startsWith('devtools://') && !this.options.keepsStrangers)
  }

  /** The browser's proxy is our own server; the credential shows that a request comes from the browser. */
  private answerProxyLogin({ requestId, authChallenge }: Events['Fetch.authRequired']): void {
    const isOurs =
      authChallenge.source === 'Proxy' && new URL(authChallenge.origin).port === `${this.gate.port}`
    const authChallengeResponse = isOurs
      ? ({ response: 'ProvideCredentials', ...this.gate.credential } as const)
      : ({ response: 'Default' } as const)
    this.settle(this.devtools.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }))
  }

  /**
   * The browser forgets the credential when its network process dies, and can be told it only while it loads a
   * document; a frame is enough. Other programs that are refused cause no more than this.
   */
  private remindBrowser(): void {
    if (performance.now() - this.remindedAt < REMIND_MS) return
    this.remindedAt = performance.now()
    const expression = `{
      const frame = Object.assign(document.createElement('iframe'), { src: '/-/', hidden: true })
      frame.onload = () => frame.remove()
      document.documentElement.append(frame)
    }`
    this.findOwnPage()
      ?.command('Runtime.evaluate', { expression })
      .catch(() => {}) // The page is going: the next one does it.
  }

  /** Every document waits here for the word of the application. */
  private async decideNavigation(event: Events['Fetch.requestPaused']): Promise<void> {
    const { requestId, frameId, request, redirectedRequestId } = event
    if (!this.windowOf.has(frameId)) await this.claim?.settled
    const page = this.windowOf.get(frameId)?.page
    const url = request.url + (request.urlFragment ?? '')
    if (!page && this.guests.sites.enter(event)) return
    // Frames load what the page's content policy lets them, except for those of guests.
    const isAllowed = page
      ? await page.mayRequest(url, redirectedRequestId !== undefined)
      : this.guests.mayLoad(frameId, url)
    this.settle(
      isAllowed
        ? this.devtools.send('Fetch.continueRequest', { requestId })
        : this.devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }),
    )
  }

  private settle(answer: Promise<unknown>): void {
    answer.catch((error) => {
      // The page may have gone elsewhere meanwhile; then there is nothing left to answer.
      if (!/invalid interceptionid/i.test(String(error))) reportError(error, 'answering the browser')
    })
  }
}

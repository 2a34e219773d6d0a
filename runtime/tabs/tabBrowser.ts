import path from 'node:path'

import { type Browser, startBrowser } from '../browser/browser'
import { isForUsersBrowser } from '../browser/macRequests'
import type { Events, TargetInfo } from '../browser/protocol'
import type { SwitchOptions } from '../browser/switches'
import { connectX11 } from '../desktop/x11/index'
import { Emitter } from '../emitter'
import { reportError } from '../errors'
import { findPublicAddress } from '../guests/publicNetwork'
import { findPublicName } from '../server/whereabouts'
import type { ProxyRoute } from '../types'
import { openProxy } from './proxy'
import { BrowserTab } from './tab'
import type { TabBrowser, TabBrowserEvents, TabBrowserOptions } from './types'

/** What the runtime itself knows. */
interface Place {
  /** Holds the storage of all of them. */
  folder: string
  isHeadless: boolean
  extra: SwitchOptions['extra']
  route: ProxyRoute
}

/** How the browser calls its windows with tabs. */
const TABBED = 'browser'
const BLANK = 'about:blank'

/** How to end each, by its partition. */
const running = new Map<string, () => Promise<void>>()

export async function openTabBrowser(place: Place, options: TabBrowserOptions): Promise<TabBrowser> {
  const { partition, isPrivate = false, isHeadless = false, isPublicOnly = false, trustsNames } = options
  if (!/^[\w-]+$/.test(partition)) throw new Error(`"${partition}" is no name for a partition`)
  // A second one on the same storage would end the first.
  if (running.has(partition)) throw new Error(`The browser with the partition "${partition}" is open already`)
  running.set(partition, async () => {})
  const findPublic = trustsNames ? findPublicName(place.route) : findPublicAddress
  const proxy = await openProxy(place.route, isPublicOnly ? findPublic : undefined)
  const tidy = () => {
    running.delete(partition)
    proxy.close()
  }
  let browser: Browser | undefined
  try {
    const headless = place.isHeadless || isHeadless
    const profile = path.join(place.folder, partition)
    browser = await startBrowser({ profile, headless, proxyPort: proxy.port, extra: place.extra })
    running.set(partition, browser.close)
    const own = new RunningBrowser(browser, proxy, headless)
    await browser.ready
    await own.prepare(isPrivate)
    void browser.ended.then(() => {
      tidy()
      own.leave()
    })
    return own
  } catch (error) {
    await browser?.close()
    tidy()
    throw error
  }
}

/** Lets all of them store what their pages have written. */
export async function closeTabBrowsers(): Promise<void> {
  await Promise.all([...running.values()].map((close) => close()))
}

class RunningBrowser implements TabBrowser {
  private readonly events = new Emitter<TabBrowserEvents>()
  private readonly byId = new Map<string, BrowserTab>()
  private context: string | undefined
  /** The window as X11 knows it; null elsewhere. */
  private native: number | null = null

  constructor(
    private readonly browser: Browser,
    private readonly proxy: Awaited<ReturnType<typeof openProxy>>,
    private readonly isHeadless: boolean,
  ) {}

  on: TabBrowser['on'] = (event, listener) => this.events.on(event, listener)

  get tabs(): BrowserTab[] {
    return [...this.byId.values()]
  }

  async prepare(isPrivate: boolean): Promise<void> {
    const { devtools } = this.browser
    devtools.on('Target.attachedToTarget', (event) => this.receive(event))
    devtools.on('Target.detachedFromTarget', ({ targetId = '' }) => this.lose(targetId))
    devtools.on('Target.targetInfoChanged', ({ targetInfo }) => this.learn(targetInfo))
    devtools.on('Fetch.authRequired', (event) => this.answerProxyLogin(event))
    devtools.on('Fetch.requestPaused', ({ requestId }) => this.settle('Fetch.continueRequest', { requestId }))
    const filter = [{ type: 'page' }]
    const autoAttach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter } as const
    const [context] = await Promise.all([
      isPrivate ? devtools.send('Target.createBrowserContext', { disposeOnDetach: true }) : undefined,
      devtools.send('Fetch.enable', { handleAuthRequests: true, patterns: [{ resourceType: 'Document' }] }),
      devtools.send('Target.setDiscoverTargets', { discover: true, filter }),
      devtools.send('Target.setAutoAttach', autoAttach),
    ])
    this.context = context?.browserContextId
  }

  async openTab({ isShown = false } = {}): Promise<BrowserTab> {
    const isFirst = this.byId.size === 0
    let targetId = ''
    const open = async () => {
      const wishes = { url: BLANK, newWindow: isFirst, browserContextId: this.context }
      targetId = (await this.browser.devtools.send('Target.createTarget', wishes)).targetId
    }
    if (isFirst) await this.openWindow(open, isShown)
    else await open()
    const tab = this.byId.get(targetId)
    if (!tab) throw new Error('The browser opened no tab')
    return tab
  }

  private async openWindow(open: () => Promise<void>, isShown: boolean): Promise<void> {
    const x11 = this.isHeadless ? null : await connectX11()
    if (x11) this.native = await x11.hideNext({ pid: this.browser.pid, role: TABBED }, open)
    else await open()
    if (!x11 && !isShown) await this.hide()
  }

  async show(): Promise<void> {
    if (this.isHeadless || this.byId.size === 0) return
    const x11 = this.native === null ? null : await connectX11()
    if (x11) await x11.show(this.native!)
    else await this.setState('normal')
    await this.tabs.at(-1)?.activate()
  }

  async hide(): Promise<void> {
    if (this.isHeadless || this.byId.size === 0) return
    const x11 = this.native === null ? null : await connectX11()
    if (x11) await x11.hide(this.native!)
    else await this.setState('minimized')
  }

  private async setState(windowState: 'normal' | 'minimized'): Promise<void> {
    const { devtools } = this.browser
    const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId: this.tabs[0]!.id })
    await devtools.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
  }

  close = (): Promise<void> => this.browser.close()

  /** The browser has ended. */
  leave(): void {
    this.byId.clear()
    this.events.emit('closed', undefined)
    this.events.removeAll()
  }

  // ---- between the tabs and the browser -------------------------------------------------------------------

  private receive({ sessionId, targetInfo }: Events['Target.attachedToTarget']): void {
    if (targetInfo.type !== 'page' || targetInfo.url.startsWith('devtools://')) return
    const { targetId, url } = targetInfo
    if (isForUsersBrowser(targetInfo)) {
      const { devtools } = this.browser
      devtools.send('Target.closeTarget', { targetId }).catch(() => {}) // Gone already is as good.
      return this.browser.openForUser(url)
    }
    const tab = new BrowserTab(this.browser.devtools, { targetId, sessionId })
    this.byId.set(targetId, tab)
    this.learn(targetInfo)
  }

  private learn({ targetId, url }: TargetInfo): void {
    const tab = this.byId.get(targetId)
    if (!tab) return
    tab.url = url
    this.events.emit('tabs-changed', undefined)
  }

  /** Without a window it would run for nobody. */
  private lose(targetId: string): void {
    if (!this.byId.delete(targetId)) return
    this.events.emit('tabs-changed', undefined)
    if (this.byId.size === 0) void this.close()
  }

  private answerProxyLogin({ requestId, authChallenge }: Events['Fetch.authRequired']): void {
    const { port, credential } = this.proxy
    const isOurs = authChallenge.source === 'Proxy' && new URL(authChallenge.origin).port === `${port}`
    const { username, password } = credential
    this.settle('Fetch.continueWithAuth', {
      requestId,
      authChallengeResponse: isOurs
        ? { response: 'ProvideCredentials', username, password }
        : { response: 'Default' },
    })
  }

  private settle(...[method, params]: Parameters<Browser['devtools']['send']>): void {
    this.browser.devtools.send(method, params).catch((error: unknown) => {
      // The page may have gone elsewhere meanwhile; then there is nothing left to answer.
      if (!/invalid interceptionid/i.test(String(error))) reportError(error, 'answering a browser')
    })
  }
}

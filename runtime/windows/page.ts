import { access } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'

import { withholdBrowserKeys } from '../browser/browserKeys'
import { type DevTools, GoneError, reportUnlessGone } from '../browser/devtools'
import type { CallFrame, Commands, Events, ExceptionDetails } from '../browser/protocol'
import { nativeTheme } from '../desktop/nativeTheme'
import { Emitter } from '../emitter'
import type { Guests } from '../guests/guests'
import type { PageState } from '../server/client'
import type { Gate } from '../server/gate'
import type {
  AppWindow,
  MessageEvent,
  Page,
  PageEvents,
  PagePreferences,
  Unsubscribe,
  WindowRequest,
} from '../types'
import { accompany } from './childPage'
import { bridgeSource, guardSource } from './pageSource'
import type { Zoom } from './zoom'

export interface Target {
  targetId: string
  sessionId: string
}

/** What all pages share. */
export interface PageHost {
  readonly devtools: DevTools
  readonly gate: Gate
  readonly guests: Guests
  readonly environment: Record<string, string | undefined>
  readonly traceHangs: boolean
  readonly headless: boolean
  readonly zoom: Zoom
}

/** What a page tells its window. */
interface WindowSide {
  readonly isForeign: boolean
  onState(state: PageState): void
  onPaint(): void
  /** The user closes the window; false keeps it. */
  mayClose(): Promise<boolean>
  /** A field of the page wants files with these endings, or any. */
  chooseFiles(endings: string[], isMultiple: boolean): Promise<string[]>
  /** Closes it, once the page has stored everything. */
  end(): Promise<void>
}

/** Shown until the first page is known. */
export const BLANK = 'data:text/html,'
const LONGEST_ARGUMENT = 4_000
const HEARTBEAT_MS = 5_000
/** So many unanswered heartbeats make a page that hangs; counted, since a sleeping machine stops the clock. */
const MISSED_BEATS = 3
/** The question whether the page may go follows the start of a navigation within this time. */
const LEAVING_MS = 3_000
const BLANK_PATIENCE_MS = 1_000
/** A page that draws nothing is ready this long after it has loaded. */
const PAINT_PATIENCE_MS = 300

/** Fields name kinds of files, the dialog wants their endings. */
const ENDINGS: Readonly<Record<string, string[]>> = {
  'image/*': ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'avif', 'bmp'],
  'image/png': ['png'],
  'image/jpeg': ['jpg', 'jpeg'],
  'image/gif': ['gif'],
}

const withoutHash = (url: string): string => url.replace(/#.*$/s, '')

/** A page in the browser. Orders that come before its window is open wait for it. */
export class BrowserPage implements Page {
  private static lastId = 0
  readonly id = ++BrowserPage.lastId
  readonly kind = 'window'
  private readonly events = new Emitter<PageEvents>()
  private readonly subscriptions: Unsubscribe[] = []
  private readonly opened = Promise.withResolvers<Target>()
  /** What must run before the page's own scripts is in place. */
  readonly prepared = Promise.withResolvers<void>()
  private readonly admission: ReturnType<Gate['admit']> | null
  private destroyed = false

  // Addresses in the browser's form; empty while the page is blank.
  private url = ''
  private requestedUrl = ''
  private firstUrl = ''
  private isOpening = true
  /** There until the empty page has loaded that the window may open with. */
  private blankLoaded: PromiseWithResolvers<void> | null = null
  /** What this process itself wants to load: the application isn't asked about its own wishes. */
  private orderedUrl = ''
  private isOrdered = false
  private load: PromiseWithResolvers<void> | null = null
  /** The page that was wanted last is there, if not whole. */
  private isShown = false
  private failedUrl = ''

  /** Dots of the screen for each of the page. */
  private scale = 0
  private hasPainted = false
  private leavingSince = -Infinity
  private isInDialog = false
  private missedBeats = 0
  private devToolsId = ''
  private decideWindow: (request: WindowRequest) => 'allow' | 'deny' = () => 'deny'
  /** Addresses that the page may open in windows; it has asked beforehand. */
  private readonly allowedWindows = new Set<string>()
  private lastWindow: WindowRequest = { url: '', isDialog: false }

  constructor(
    private readonly host: PageHost,
    private readonly window: WindowSide,
    private readonly preferences: PagePreferences,
  ) {
    this.opened.promise.catch(() => {}) // Whoever waits for the window hears of it.
    const visitor = {
      event: () => this.messageEvent(),
      onArrival: () => (this.url = this.requestedUrl),
      onState: (state: PageState) => {
        this.noteScale(state.scale)
        window.onState(state)
      },
      onLeave: (url: string) => void this.isRefused(url),
      allowsWindow: (request: WindowRequest) => this.allowsWindow(request),
    }
    this.admission = preferences.bridge ? host.gate.admit(visitor) : null
  }

  // ---- what the application asks for --------------------------------------------------------------------

  on: Page['on'] = (event, listener) => this.events.on(event, listener)
  once: Page['once'] = (event, listener) => this.events.once(event, listener)
  isDestroyed = (): boolean => this.destroyed
  getURL = (): string => this.host.gate.addresses.toApplication(this.url)
  setWindowOpenHandler: Page['setWindowOpenHandler'] = (handler) => (this.decideWindow = handler)
  addGuest: Page['addGuest'] = (options) => this.host.guests.add(this, options)
  addSite: Page['addSite'] = (options) => this.host.guests.addSite(this, options)

  async loadFile(file: string, { query = {}, hash = '' }: Parameters<Page['loadFile']>[1] = {}) {
    const url = pathToFileURL(file)
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value)
    url.hash = hash
    const loaded = this.loadURL(url.href)
    await Promise.all([access(file), loaded])
  }

  async loadURL(url: string): Promise<void> {
    if (this.destroyed) throw new GoneError('The page is gone')
    // In the browser's own spelling, to know it again.
    const address = new URL(this.host.gate.addresses.toBrowser(url)).href
    this.load?.reject(new Error(`Another page was loaded instead of ${this.orderedUrl}`))
    const load = (this.load = Promise.withResolvers())
    load.promise.catch(() => {}) // The caller may hear of the same failure from the browser's answer.
    this.orderedUrl = withoutHash(address)
    this.isShown = false
    if (this.isOpening) this.firstUrl = address
    else await this.navigate(address)
    await load.promise
  }

  private async navigate(url: string): Promise<void> {
    await this.prepared.promise // Nobody would hear of a page that is faster than our preparations.
    // Nor of one that takes the place of an unfinished page.
    await Promise.race([this.blankLoaded?.promise, delay(BLANK_PATIENCE_MS, undefined, { ref: false })])
    const { errorText, loaderId } = await this.command('Page.navigate', { url })
    if (errorText) {
      this.failedUrl = url
      this.failLoad(url, errorText)
    } else if (!loaderId) {
      this.isShown = true // Only the part behind the "#" is new.
      this.finishLoad()
    }
  }

  reload(): void {
    this.orderedUrl = withoutHash(this.url)
    this.order('reloading a page', () => this.command('Page.reload'))
  }

  /** Only the application's own pages can wait. */
  setEnabled(on: boolean): void {
    if (!this.destroyed) this.admission?.connection.wait(!on)
  }

  send(channel: string, ...args: unknown[]): void {
    if (!this.destroyed) this.admission?.connection.push(channel, args)
  }

  async executeScript<T>(source: string): Promise<T> {
    const { sessionId } = await this.opened.promise
    return runScript(this.host.devtools, sessionId, source)
  }

  async collectCallStack(): Promise<string> {
    if (!this.host.traceHangs || this.destroyed) return ''
    const { sessionId } = await this.opened.promise
    const { devtools } = this.host
    const paused = Promise.withResolvers<CallFrame[]>()
    const stop = devtools.on('Debugger.paused', ({ callFrames }, session) => {
      if (session === sessionId) paused.resolve(callFrames)
    })
    const timer = setTimeout(() => paused.resolve([]), 1_000)
    try {
      await this.command('Debugger.pause')
      return (await paused.promise).map(describeFrame).join('\n')
    } finally {
      clearTimeout(timer)
      stop()
    }
  }

  paste(): void {
    const press = { type: 'rawKeyDown', commands: ['paste'] } as const
    this.order('pasting', () => this.command('Input.dispatchKeyEvent', press))
  }

  toggleDevTools(): void {
    this.order('opening the developer tools', async () => {
      const { devtools } = this.host
      const open = this.devToolsId
      this.devToolsId = ''
      if (open && (await devtools.send('Target.closeTarget', { targetId: open }).catch(() => null))) return
      const { targetId } = await this.opened.promise
      this.devToolsId = (await devtools.send('Target.openDevTools', { targetId })).targetId
      const own = { targetId: this.devToolsId, flatten: true } as const
      const { sessionId } = await devtools.send('Target.attachToTarget', own)
      this.events.emit('devtools-opened', {
        executeScript: (source) => runScript(devtools, sessionId, source),
      })
    })
  }

  /** The path of a File that the page has named for this moment; empty when it was never on the disk. */
  async pathOfFile(name: string): Promise<string> {
    const { result } = await this.command('Runtime.evaluate', {
      expression: `window[${JSON.stringify(name)}]`,
    })
    if (!result.objectId) return ''
    return (await this.command('DOM.getFileInfo', { objectId: result.objectId })).path
  }

  // ---- between the page and the browser -----------------------------------------------------------------

  /** What the new window opens with; addresses that it can't take follow when it is there. */
  firstAddress(): string {
    this.isOpening = false
    if (/^https?:/.test(this.firstUrl) && this.firstUrl.length < LONGEST_ARGUMENT) return this.firstUrl
    this.blankLoaded = Promise.withResolvers()
    if (this.firstUrl) this.order('loading a page', () => this.navigate(this.firstUrl))
    return BLANK
  }

  get isForeign(): boolean {
    return this.window.isForeign
  }

  /** Shows a page of the application, not a foreign one. */
  isOwn = (): boolean => this.url.startsWith(`${this.host.gate.addresses.origin}/`)

  /** The browser has made the page; nothing of it runs before the scripts that must be first are in place. */
  attach(target: Target, isChild = false): void {
    const { gate, environment, traceHangs } = this.host
    this.listen(target)
    this.opened.resolve(target)
    const addScript = (source: string) => this.command('Page.addScriptToEvaluateOnNewDocument', { source })
    const begin = () => this.command('Runtime.runIfWaitingForDebugger')
    // Our server keeps a document of ours back until all this is done, and the way there takes its time.
    const isOurs = !isChild && this.firstUrl.startsWith(`${gate.addresses.origin}/`)
    const steps: Promise<unknown>[] = [
      ...(isOurs ? [begin()] : []),
      this.command('Page.enable'),
      this.command('Page.setLifecycleEventsEnabled', { enabled: true }),
      addScript(guardSource),
      addScript(`(${String(withholdBrowserKeys)})()`),
      this.showTheme(),
    ]
    if (this.preferences.bridge && this.admission) {
      const identity = { platform: process.platform, environment, guarded: this.admission.guarded }
      steps.push(addScript(bridgeSource(this.preferences.bridge, gate.addresses.origin, identity)))
    }
    // There the browser's own chooser takes a double click on a file, and Enter, for giving up.
    if (process.platform === 'linux' && !this.host.headless && this.preferences.bridge) {
      steps.push(this.command('Page.setInterceptFileChooserDialog', { enabled: true }))
    }
    if (isChild) {
      const child = accompany(
        this.host.devtools,
        target,
        (url) => this.decideWindow({ url, isDialog: false }),
        (url) => this.host.guests.sites.share(target.sessionId, url),
      )
      this.subscriptions.push(child.stop)
      steps.push(child.ready)
    }
    if (traceHangs) steps.push(this.command('Debugger.enable', {}))
    if (!isOurs) steps.push(begin())
    Promise.all(steps)
      .catch((error) => reportUnlessGone(error, 'preparing a page'))
      .finally(() => this.prepared.resolve())
  }

  /** Resolves when the page has stored everything; one that hangs never does. */
  end = async (): Promise<void> => this.admission?.connection.end()

  /** The window is gone, or never came. */
  destroy(): void {
    if (this.destroyed) return
    this.destroyed = true
    this.opened.reject(new GoneError('The page is gone'))
    this.prepared.resolve()
    this.load?.reject(new GoneError('The page is gone'))
    this.admission?.dismiss()
    for (const stop of this.subscriptions) stop()
    this.events.emit('destroyed', undefined)
    this.events.removeAll()
  }

  /** Asked for each document that the page is about to load, redirects included. */
  async mayRequest(url: string, isRedirect: boolean): Promise<boolean> {
    // Our own server waits as well, and meanwhile the request is on its way.
    const isOurs = url.startsWith(`${this.host.gate.addresses.origin}/`)
    if (!isOurs) await this.prepared.promise
    else if (this.isForeign) return false // Whoever opened this window might talk with a page of ours.
    if (!isRedirect) this.isOrdered = withoutHash(url) === this.orderedUrl
    if (!this.isOrdered && this.isRefused(url)) {
      this.leavingSince = -Infinity
      return false
    }
    this.requestedUrl = url
    return true
  }

  /** The browser has opened a window that this page asked for. */
  mayKeepWindow(): boolean {
    // A frame's page didn't ask beforehand, nor did a foreign one.
    return this.allowedWindows.delete(this.lastWindow.url) || this.isAllowed(this.lastWindow)
  }

  adopt(window: AppWindow): void {
    this.events.emit('window-opened', window)
  }

  fail(reason: string, exitCode: number): void {
    this.events.emit('crashed', { reason, exitCode })
  }

  async command<Method extends keyof Commands>(
    method: Method,
    params?: Commands[Method][0],
    patience?: number,
  ): Promise<Commands[Method][1]> {
    const { sessionId } = await this.opened.promise
    return this.host.devtools.send(method, params, { sessionId, patience })
  }

  private listen({ sessionId, targetId }: Target): void {
    const on = <E extends keyof Events>(event: E, listener: (value: Events[E]) => void) =>
      this.subscriptions.push(
        this.host.devtools.on(event, (value, session) => session === sessionId && listener(value)),
      )
    const onLeaving = ({ frameId, navigationType = '' }: { frameId: string; navigationType?: string }) => {
      const isStep = /sameDocument$/i.test(navigationType)
      if (frameId === targetId && !isStep) this.leavingSince = performance.now()
    }
    on('Page.frameRequestedNavigation', onLeaving)
    on('Page.frameStartedNavigating', onLeaving)
    on('Page.frameNavigated', ({ frame }) => frame.parentId || this.commit(frame))
    on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== targetId) return
      this.url = url
      this.events.emit('did-navigate-in-page', { url: this.getURL() })
    })
    on('Page.domContentEventFired', () => {
      const isOnlyPassing = this.blankLoaded && this.firstUrl
      if (!isOnlyPassing) this.touch()
    })
    on('Page.loadEventFired', () => this.finishLoad())
    on('Page.lifecycleEvent', ({ frameId, name }) => {
      if (frameId === targetId && name === 'firstPaint') this.paint()
    })
    on('Page.javascriptDialogOpening', ({ type }) => this.answerDialog(type))
    on('Page.javascriptDialogClosed', () => (this.isInDialog = false))
    on('Page.fileChooserOpened', (event) => {
      this.fillField(event).catch((error) => reportUnlessGone(error, 'choosing files'))
    })
    on('Page.windowOpen', ({ url, windowFeatures }) => {
      this.lastWindow = { url, isDialog: windowFeatures.length > 0 }
    })
    // Nobody debugs here: whatever stops the page, it goes on.
    on('Debugger.paused', () => this.order('letting a page go on', () => this.command('Debugger.resume')))
    this.subscriptions.push(
      nativeTheme.onUpdated(() => this.order('changing the colours', () => this.showTheme())),
    )
    const heartbeat = setInterval(() => this.beat(), HEARTBEAT_MS).unref()
    this.subscriptions.push(() => clearInterval(heartbeat))
  }

  private async fillField({ mode, backendNodeId }: Events['Page.fileChooserOpened']): Promise<void> {
    if (backendNodeId === undefined) return // No field: a script has asked.
    const { attributes = [] } = (await this.command('DOM.describeNode', { backendNodeId })).node
    const at = attributes.indexOf('accept')
    const accepted = at < 0 ? [] : attributes[at + 1]!.split(',').map((kind) => kind.trim())
    const endings = accepted.flatMap((kind) => (kind.startsWith('.') ? kind.slice(1) : (ENDINGS[kind] ?? [])))
    const files = await this.window.chooseFiles(endings, mode === 'selectMultiple')
    if (files.length > 0) await this.command('DOM.setFileInputFiles', { files, backendNodeId })
  }

  private commit({ url, urlFragment = '', unreachableUrl }: Events['Page.frameNavigated']['frame']): void {
    this.orderedUrl = ''
    this.leavingSince = -Infinity
    this.admission?.connection.changeDocument()
    this.isShown = !unreachableUrl && url !== BLANK
    if (unreachableUrl) {
      // The answer to our own order has said so already, and more of it.
      const isKnown = unreachableUrl === this.failedUrl
      this.failedUrl = ''
      return isKnown ? undefined : this.failLoad(unreachableUrl, 'The page could not be loaded')
    }
    if (!this.isShown) return
    this.url = url + urlFragment
    this.events.emit('did-navigate', { url: this.getURL() })
  }

  private finishLoad(): void {
    this.blankLoaded?.resolve()
    this.blankLoaded = null
    if (!this.isShown) return // It was the last page, or the browser's own one about an error.
    this.load?.resolve()
    this.load = null
    this.events.emit('did-finish-load', undefined)
    setTimeout(() => this.paint(), PAINT_PATIENCE_MS)
  }

  private failLoad(address: string, error: string): void {
    const url = this.host.gate.addresses.toApplication(address)
    this.load?.reject(new Error(`${error}: ${url}`))
    this.load = null
    this.events.emit('did-fail-load', { url, error })
  }

  private paint(): void {
    if (this.hasPainted || this.destroyed || !this.url) return
    this.hasPainted = true
    if (this.isOwn()) this.correctZoom()
    this.window.onPaint()
  }

  /** The browser remembers the last zoom, which may not be the one that is wanted. */
  correctZoom = (): void => this.withTarget((target) => this.host.zoom.correct(target))

  private withTarget(action: (target: Target) => void): void {
    this.opened.promise.then(action, () => {}) // Without its window there is nothing to do.
  }

  private noteScale(scale: number): void {
    const before = this.scale
    this.scale = scale
    if (!before) this.withTarget((target) => this.host.zoom.measureScreen(target))
    else if (before !== scale) this.withTarget((target) => this.host.zoom.follow(target))
  }

  /** The browser asks before a page goes only when the user has touched it. */
  private touch(): void {
    this.order('preparing a page', () =>
      this.command('Runtime.evaluate', { expression: '0', userGesture: true }),
    )
  }

  private answerDialog(type: Events['Page.javascriptDialogOpening']['type']): void {
    this.isInDialog = true
    // The browser shows all other dialogs itself, where there is somebody to see them.
    if (type !== 'beforeunload' && !this.host.headless) return
    const isLeaving = performance.now() - this.leavingSince < LEAVING_MS
    this.leavingSince = -Infinity
    this.order('answering a dialog', async () => {
      const isClosing = type === 'beforeunload' && !isLeaving && (await this.window.mayClose())
      // The page has more to say than gets through when the browser closes it. A refusal would keep a Mac from logging out.
      const accept = (type === 'beforeunload' && isLeaving) || (isClosing && process.platform === 'darwin')
      await this.command('Page.handleJavaScriptDialog', { accept }).catch((error) => {
        if (!/no dialog/i.test(String(error))) throw error // It is gone with its page, or somebody else was quicker.
      })
      if (isClosing && !accept) await this.window.end()
    })
  }

  private isRefused(address: string): boolean {
    let refused = false
    const url = this.host.gate.addresses.toApplication(address)
    this.events.emit('will-navigate', { url, prevent: () => (refused = true) })
    return refused
  }

  private isAllowed({ url, isDialog }: WindowRequest): boolean {
    return this.decideWindow({ url: this.host.gate.addresses.toApplication(url), isDialog }) === 'allow'
  }

  private allowsWindow(request: WindowRequest): boolean {
    const isAllowed = this.isAllowed(request)
    if (isAllowed) this.allowedWindows.add(request.url)
    return isAllowed
  }

  private showTheme(): Promise<unknown> {
    const value = nativeTheme.shouldUseDarkColors ? 'dark' : 'light'
    return this.command('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] })
  }

  private messageEvent(): MessageEvent {
    return { sender: this, senderFrame: { url: this.getURL(), parent: null } }
  }

  private beat(): void {
    if (!this.url || this.isInDialog) return
    if (this.missedBeats++ === MISSED_BEATS) this.events.emit('unresponsive', undefined)
    if (this.missedBeats > 1) return
    this.command('Runtime.evaluate', { expression: '0' }, 0).then(
      () => {
        if (this.missedBeats > MISSED_BEATS) this.events.emit('responsive', undefined)
        this.missedBeats = 0
      },
      () => (this.missedBeats = 0), // A crashed or closed page doesn't hang.
    )
  }

  private order(doing: string, action: () => Promise<unknown>): void {
    action().catch((error) => reportUnlessGone(error, doing))
  }
}

async function runScript<T>(devtools: DevTools, sessionId: string, expression: string): Promise<T> {
  const how = { awaitPromise: true, returnByValue: true, userGesture: true }
  const { result, exceptionDetails } = await devtools.send(
    'Runtime.evaluate',
    { expression, ...how },
    { sessionId, patience: 0 },
  )
  if (exceptionDetails) throw new Error(describe(exceptionDetails))
  return result.value as T
}

const describe = ({ text, exception }: ExceptionDetails): string =>
  exception?.description?.split('\n    at ')[0] ?? (exception ? String(exception.value) : text)

const describeFrame = ({ functionName, url, location }: CallFrame): string =>
  `    at ${functionName || '<anonymous>'} (${url}:${location.lineNumber + 1}:${(location.columnNumber ?? 0) + 1})`

import path from 'node:path'

import { type Browser, startBrowser } from './browser/browser'
import { wishForSpellCheck, wishForTheme, wishForZoom } from './browser/preferences'
import { dialogs } from './desktop/dialogs/index'
import { prepareDesktop } from './desktop/index'
import { nativeTheme } from './desktop/nativeTheme'
import { Emitter } from './emitter'
import { reportError } from './errors'
import {
  getLocale,
  getPath,
  relaunch,
  releaseSingleInstanceLock,
  requestSingleInstanceLock,
  setPath,
} from './instance/index'
import { messages } from './messages'
import { currentRoute, runningGate, startServer } from './server/index'
import { closeTabBrowsers, openTabBrowser } from './tabs/tabBrowser'
import type { TabBrowser, TabBrowserOptions } from './tabs/types'
import type { AppEvents, AppWindow, RuntimeApp, RuntimeOptions } from './types'
import type { Desk } from './windows/desk'
import { setUpDesk } from './windows/index'

/** For a field of a page. */
async function chooseFiles(extensions: string[], isMultiple: boolean, window: AppWindow): Promise<string[]> {
  const filters = extensions.length > 0 ? [{ name: '', extensions }] : []
  const properties = ['openFile', ...(isMultiple ? (['multiSelections'] as const) : [])] as const
  return (await dialogs.showOpenDialog({ filters, properties: [...properties] }, window)).filePaths
}

class App implements RuntimeApp {
  private readonly events = new Emitter<AppEvents>()
  private readonly ready = Promise.withResolvers<void>()
  private readonly switches: [name: string, value?: string][] = []
  private options: RuntimeOptions | undefined
  private desk: Desk | undefined
  private browser: Browser | undefined
  private zoomFactor = 0
  /** Further starts from before anybody listens: they may bring something, and the first listener gets them. */
  private earlyStarts: AppEvents['second-instance'][] | null = []
  private isQuitting = false
  private isEnding = false
  /** Also when a listener takes the end over and knows nothing of the reason. */
  private endCode = 0
  isReady = false

  get name(): string {
    return this.options?.name ?? 'app'
  }

  get version(): string {
    return this.options?.version ?? '0.0.0'
  }

  get isPackaged(): boolean {
    return this.options?.isPackaged ?? false
  }

  constructor() {
    this.ready.promise.catch(() => {}) // `start` fails with the same error.
  }

  // ---- the start ----------------------------------------------------------------------------------------

  async start(options: RuntimeOptions): Promise<void> {
    if (this.options) throw new Error('The runtime starts only once')
    this.options = options
    try {
      const desktop = prepareDesktop({ headless: options.headless })
      const browser = await this.startBrowser(options)
      await desktop
      this.isReady = true
      this.ready.resolve()
      await browser.ready
    } catch (error) {
      this.isReady = false
      this.ready.reject(error)
      throw error
    }
  }

  private async startBrowser(options: RuntimeOptions): Promise<Browser> {
    const { headless, debugPort, browserProfile: profile, environment = {}, traceHangs = false } = options
    const gate = await startServer(options)
    const browser = await startBrowser({
      profile,
      headless,
      debugPort,
      proxyPort: gate.port,
      extra: this.switches,
    })
    const keepsStrangers = debugPort !== undefined
    const desk = setUpDesk({ browser, gate, headless, environment, traceHangs, keepsStrangers, chooseFiles })
    this.desk = desk
    desk.events.on('page-created', (page) => this.events.emit('page-created', page))
    // The application has chosen its theme before its first window.
    const keepTheme = () => wishForTheme(profile, nativeTheme.shouldUseDarkColors)
    desk.events.once('page-created', keepTheme)
    nativeTheme.onUpdated(keepTheme)
    desk.events.on('downloaded', (file) => this.events.emit('downloaded', file))
    desk.events.on('reopened', () => this.events.emit('second-instance', { argv: [], workingDirectory: '' }))
    desk.events.on('zoom-changed', (factor) => this.events.emit('zoom-changed', factor))
    if (this.zoomFactor) this.setZoomFactor(this.zoomFactor)
    this.browser = browser
    browser.ready.then(
      () => browser.ended.then(() => this.endWithoutBrowser()),
      () => {}, // `start` fails with the same error.
    )
    return browser
  }

  whenReady = (): Promise<void> => this.ready.promise
  on: RuntimeApp['on'] = (event, listener) => {
    const stop = this.events.on(event, listener)
    if (event === 'second-instance') {
      const early = this.earlyStarts?.splice(0)
      this.earlyStarts = null
      for (const start of early ?? []) this.events.emit('second-instance', start)
    }
    return stop
  }

  appendSwitch = (name: string, value?: string): void => void this.switches.push([name, value])
  disableHardwareAcceleration = (): void => this.appendSwitch('disable-gpu')

  setSpellCheck(on: boolean, languages: readonly string[] = []): void {
    if (!this.options) throw new Error('The profile of the browser is not known before the start')
    wishForSpellCheck(this.options.browserProfile, on, languages)
  }

  setZoomFactor(factor: number): void {
    this.zoomFactor = factor
    if (!this.options || !this.desk) return // The first window brings it.
    wishForZoom(this.options.browserProfile, new URL(runningGate().addresses.origin).hostname, factor)
    this.desk.setZoomFactor(factor)
  }

  async clearBrowserData(kind: 'cache' | 'cookies'): Promise<void> {
    const page = this.desk?.findOwnPage()
    if (!page) throw new Error('The browser can only be cleared while a window is open')
    await page.command(kind === 'cache' ? 'Network.clearBrowserCache' : 'Network.clearBrowserCookies')
  }

  async loadExtension(folder: string): Promise<string> {
    if (!this.browser) throw new Error('Extensions need the runtime: await app.whenReady() first')
    return (await this.browser.devtools.send('Extensions.loadUnpacked', { path: folder })).id
  }

  openTabBrowser(options: TabBrowserOptions): Promise<TabBrowser> {
    if (!this.options) throw new Error('A browser needs the runtime: await app.whenReady() first')
    const { browserProfile, headless } = this.options
    const folder = path.join(browserProfile, 'Partitions')
    const place = { folder, isHeadless: headless, extra: this.switches, route: currentRoute }
    return openTabBrowser(place, options)
  }

  // ---- the system ---------------------------------------------------------------------------------------

  getPath: RuntimeApp['getPath'] = (name) => getPath(name, this.name)
  setPath = setPath
  getLocale = getLocale

  requestSingleInstanceLock(userData: string): Promise<boolean> {
    return requestSingleInstanceLock(userData, (start) => {
      if (this.isEnding) return false
      if (this.earlyStarts) this.earlyStarts.push(start)
      else this.events.emit('second-instance', start)
    })
  }

  // ---- the end ------------------------------------------------------------------------------------------

  closeWindows = async (): Promise<void> => {
    // What is to be put in order afterwards can take seconds, and a new start must not rely on us.
    this.isEnding = true
    await this.desk?.endAll()
  }

  whenHeard = async (): Promise<void> => {
    if (this.desk) await runningGate().whenHeard()
    await messages.whenAnswered()
  }

  quit(): void {
    if (this.isQuitting) return
    this.isQuitting = true
    this.tryQuit()
      .catch((error) => reportError(error, 'quitting'))
      .finally(() => (this.isQuitting = false))
  }

  /** The first question is asked before `quit` returns: its caller may need to know the answer. */
  private async tryQuit(): Promise<void> {
    if (this.isRefused('before-quit')) return
    if (this.desk && !(await this.desk.closeAll())) return
    await this.end(0)
  }

  private async end(code: number): Promise<void> {
    this.isEnding = true
    this.endCode = code
    if (this.isRefused('will-quit')) return
    await Promise.all([this.browser?.close(), closeTabBrowsers()])
    this.exit(code)
  }

  /** Nobody could reach a program without its windows, nor refuse its end. */
  private async endWithoutBrowser(): Promise<void> {
    // On a Mac, Cmd+Q ends the browser as soon as its windows allow it, and our own end is on its way.
    if (this.isEnding || this.isQuitting) return
    reportError(new Error('The browser has ended by itself'), 'showing the windows')
    if (this.browser?.isLost && !this.options?.headless) this.events.emit('browser-lost', undefined)
    await this.end(1)
  }

  private isRefused(event: 'before-quit' | 'will-quit'): boolean {
    let refused = false
    this.events.emit(event, { prevent: () => (refused = true) })
    return refused
  }

  exit(code: number): never {
    this.isEnding = true
    releaseSingleInstanceLock()
    // The browser ends by itself when its pipe closes.
    process.exit(code || this.endCode)
  }

  relaunch = relaunch
}

export const app: RuntimeApp = new App()

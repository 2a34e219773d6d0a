import { app, type ScreenshotOptions, type Tab, type TabBrowser } from '@runtime'

import { parseJSON } from '@shared/utils/parseJson'

import { loggerService } from '../../../core/logger'
import { extractReadableMarkdown } from '../../../web/readable/readablePages'
import { sanitizeRemoteUrl } from '../../../web/remoteFetch'

const logger = loggerService.withContext('Mcp:Browser')

/** A browser that nobody has used for so long ends: each takes some hundred megabytes. */
const IDLE_TIMEOUT_MS = 10 * 60_000
const LOAD_TIMEOUT_MS = 10_000
const SCRIPT_TIMEOUT_MS = 5000
/** A page that is busy has no title yet. */
const TITLE_TIMEOUT_MS = 1000

interface TabChoice {
  /** The private mode forgets everything when its window closes. */
  privateMode?: boolean
  /** Without one, or when it is gone, the active tab serves. */
  tabId?: string
}
interface OpenOptions {
  timeout?: number
  privateMode?: boolean
  newTab?: boolean
  showWindow?: boolean
}
type ContentFormat = 'markdown' | 'txt' | 'json' | 'html'

interface BrowserWindow {
  browser: TabBrowser
  activeTabId: string
  /** Its first tab waits for a page. */
  isFresh: boolean
  idle: NodeJS.Timeout
}

/**
 * Browses for a model: one window for each mode, hidden until somebody wants to see it. They belong to a browser
 * process of their own, which reaches the public internet and nothing of this computer.
 */
export class CdpBrowserController {
  private readonly windows = new Map<boolean, Promise<BrowserWindow>>()
  private readonly number = takeNumber()

  // ---- pages --------------------------------------------------------------------------------------------------

  async open(
    url: string,
    { timeout = LOAD_TIMEOUT_MS, ...where }: OpenOptions = {},
  ): Promise<{ currentUrl: string; title: string; tabId: string }> {
    const address = sanitizeRemoteUrl(url)
    const tab = await this.getTab(where)
    logger.info('Loading URL', { url: address, tabId: tab.id })
    await tab.load(address, timeout)
    const [currentUrl, title] = await tab.evaluate<[string, string]>('[location.href, document.title]')
    return { currentUrl, title, tabId: tab.id }
  }

  /** JSON comes parsed, anything else as text. */
  async fetch(
    url: string,
    {
      format = 'markdown',
      selector,
      ...options
    }: OpenOptions & { format?: ContentFormat; selector?: string } = {},
  ): Promise<{ tabId: string; content: unknown }> {
    const { tabId } = await this.open(url, options)
    const { timeout = LOAD_TIMEOUT_MS, privateMode } = options
    const isText = format === 'json' || format === 'txt'
    const root = selector || isText ? findRoot(selector) : 'document.documentElement'
    const code = `(${root})?.${isText ? 'innerText' : 'outerHTML'} ?? ''`
    const raw = String(await this.execute(code, { timeout, privateMode, tabId }))
    if (format === 'markdown') {
      return { tabId, content: (await extractReadableMarkdown(raw, { form: 'markdown' })).content }
    }
    if (format !== 'json') return { tabId, content: raw }
    const content = parseJSON(raw)
    if (content !== undefined) return { tabId, content }
    logger.warn('JSON parse failed, returning raw content', { url, length: raw.length })
    return { tabId, content: { data: raw } }
  }

  /** The value of an expression, or of the promise that it gives. */
  async execute(
    code: string,
    { timeout = SCRIPT_TIMEOUT_MS, ...choice }: TabChoice & { timeout?: number } = {},
  ): Promise<unknown> {
    const tab = await this.getTab(choice)
    return (await tab.evaluate(code, timeout)) ?? null
  }

  async screenshot(options: ScreenshotOptions = {}, choice: TabChoice = {}): Promise<string> {
    const tab = await this.getTab(choice)
    return (await tab.captureScreenshot(options)).toString('base64')
  }

  // ---- tabs ---------------------------------------------------------------------------------------------------

  async listTabs(
    privateMode = false,
  ): Promise<{ id: string; title: string; url: string; isActive: boolean }[]> {
    const window = await this.windows.get(privateMode)
    if (!window) return []
    return Promise.all(
      window.browser.tabs.map(async (tab) => ({
        id: tab.id,
        title: (await tab.evaluate<string>('document.title', TITLE_TIMEOUT_MS).catch(() => '')) || 'New Tab',
        url: tab.url,
        isActive: tab.id === window.activeTabId,
      })),
    )
  }

  async switchTab(privateMode: boolean, tabId: string): Promise<void> {
    const { window, tab } = await this.findTab(privateMode, tabId)
    window.activeTabId = tabId
    await tab.activate()
  }

  /** With its last tab a window closes, too. */
  async closeTab(privateMode: boolean, tabId: string): Promise<void> {
    const { window, tab } = await this.findTab(privateMode, tabId)
    const { browser } = window
    if (browser.tabs.length === 1) return this.closeWindow(privateMode)
    const gone = Promise.withResolvers<void>()
    const stops = [
      browser.on('tabs-changed', () => !browser.tabs.includes(tab) && gone.resolve()),
      browser.on('closed', gone.resolve),
    ]
    try {
      await tab.close()
      await gone.promise
    } finally {
      for (const stop of stops) stop()
    }
  }

  /** Closes one tab, the window of a mode, or everything. */
  async reset(privateMode?: boolean, tabId?: string): Promise<void> {
    const modes = privateMode === undefined ? [false, true] : [privateMode]
    for (const mode of modes) {
      if (tabId === undefined) await this.closeWindow(mode)
      else if ((await this.listIds(mode)).includes(tabId)) await this.closeTab(mode, tabId)
    }
  }

  async dispose(): Promise<void> {
    await this.reset().finally(() => numbers.delete(this.number))
  }

  private async listIds(privateMode: boolean): Promise<string[]> {
    return (await this.windows.get(privateMode))?.browser.tabs.map(({ id }) => id) ?? []
  }

  private async findTab(privateMode: boolean, tabId: string): Promise<{ window: BrowserWindow; tab: Tab }> {
    const window = await this.windows.get(privateMode)
    if (!window) throw new Error(`Window not found for ${privateMode ? 'private' : 'normal'} mode`)
    const tab = window.browser.tabs.find(({ id }) => id === tabId)
    if (!tab) throw new Error(`Tab ${tabId} not found`)
    return { window, tab }
  }

  private async getTab({
    privateMode = false,
    tabId,
    newTab = false,
    showWindow = false,
  }: TabChoice & OpenOptions): Promise<Tab> {
    const window = await this.getOrCreateWindow(privateMode, showWindow)
    const { browser, activeTabId, isFresh } = window
    window.idle.refresh()
    window.isFresh = false
    const find = (wanted?: string) => browser.tabs.find(({ id }) => id === wanted)
    const isNew = newTab && !isFresh
    const tab = (!isNew && (find(tabId) ?? find(activeTabId) ?? browser.tabs[0])) || (await browser.openTab())
    if (isNew) window.activeTabId = tab.id
    if (showWindow) await browser.show()
    // The person may have opened files and settings in the same window.
    if (/^(https?:|about:blank)/.test(tab.url) || !tab.url) return tab
    throw new Error('This tab shows no web page')
  }

  // ---- windows ------------------------------------------------------------------------------------------------

  private async getOrCreateWindow(privateMode: boolean, isShown: boolean): Promise<BrowserWindow> {
    const known = await this.windows.get(privateMode)
    if (known && known.browser.tabs.length > 0) return known
    // The person has closed the last tab, and the browser is about to end.
    if (known) await this.closeWindow(privateMode)
    const existing = this.windows.get(privateMode)
    if (existing) return existing
    const opening = this.openWindow(privateMode, isShown)
    this.windows.set(privateMode, opening)
    opening.catch(() => this.windows.delete(privateMode))
    return opening
  }

  private async openWindow(privateMode: boolean, isShown: boolean): Promise<BrowserWindow> {
    const partition = `mcp-browser-${this.number}${privateMode ? '-private' : ''}`
    const browser = await app.openTabBrowser({ partition, isPrivate: privateMode, isPublicOnly: true })
    const first = await browser.openTab({ isShown }).catch(async (error: unknown) => {
      await browser.close()
      throw error
    })
    const idle = setTimeout(() => void this.closeWindow(privateMode), IDLE_TIMEOUT_MS).unref()
    const window: BrowserWindow = { browser, activeTabId: first.id, isFresh: true, idle }
    let known = [first.id]
    browser.on('tabs-changed', () => {
      idle.refresh()
      const ids = browser.tabs.map(({ id }) => id)
      // What a page opens comes to the front; when that closes, the oldest one does.
      const opened = ids.find((id) => !known.includes(id))
      if (opened || !ids.includes(window.activeTabId)) window.activeTabId = opened ?? ids[0] ?? ''
      known = ids
    })
    browser.on('closed', () => {
      clearTimeout(idle)
      this.windows.delete(privateMode)
    })
    logger.debug('Created new window', { privateMode })
    return window
  }

  private async closeWindow(privateMode: boolean): Promise<void> {
    // One that could not open has nothing to close.
    const window = await this.windows.get(privateMode)?.catch(() => undefined)
    if (!window) return
    await window.browser.close()
    logger.debug('Browser CDP window reset', { privateMode })
  }
}

export const findRoot = (selector?: string): string =>
  selector ? `document.querySelector(${JSON.stringify(selector)}) ?? document.body` : 'document.body'

/** Two browsers can't share a storage, so each server that runs has its own, and finds it again next time. */
const numbers = new Set<number>()
function takeNumber(): number {
  let number = 1
  while (numbers.has(number)) number++
  numbers.add(number)
  return number
}

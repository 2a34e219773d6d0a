import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { type DevTools, GoneError, reportUnlessGone } from '../browser/devtools'
import { learnScale } from '../desktop/displays'
import type { Target } from './page'

/** Only an extension may zoom a page as its user can. Ours is in the browser for a moment alone. */
const HELPER = {
  'manifest.json': JSON.stringify({
    manifest_version: 3,
    name: 'Window helper',
    version: '1.0',
    background: { service_worker: 'helper.js' },
  }),
  // Without anything to wait for, the browser would not start it.
  'helper.js': 'chrome.runtime.onInstalled.addListener(() => {})',
}
const PATIENCE_MS = 5_000
const CLOSE_ENOUGH = 0.015

/**
 * The browser zooms all pages of a host alike and remembers it, so the application's windows have one zoom. Its own
 * ways to change it stay open to the user (Ctrl and the wheel, for instance): the application hears of it.
 */
export class Zoom {
  /** What the application has asked for; null: it has never said. */
  factor: number | null = null
  private seen: number | null = null
  private pendingOrders = 0
  private last: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly devtools: DevTools,
    private readonly profile: string,
    private readonly onChanged: (factor: number) => void,
  ) {}

  /** Counts from the next `correct` on. */
  set(factor: number): void {
    this.factor = factor
  }

  /** Any page of the application serves to zoom all of them. */
  correct(page: Target): void {
    if (this.factor === null) return
    this.pendingOrders += 1
    this.enqueue('zooming the pages', async () => {
      try {
        const factor = this.factor!
        if (isClose(await this.read(page), factor)) return
        await this.apply(page, factor)
        this.seen = factor
      } finally {
        this.pendingOrders -= 1
      }
    })
  }

  /** For a page that draws in another size than before: it may only have come to another screen. */
  follow(page: Target): void {
    this.enqueue('looking at the zoom', async () => {
      const before = this.seen
      const factor = await this.read(page)
      if (before === null || this.pendingOrders > 0 || isClose(factor, before)) return
      if (this.factor !== null && isClose(factor, this.factor)) return
      this.factor = factor
      this.onChanged(factor)
    })
  }

  /** What a page is drawn in without its zoom is the scale of the screen. */
  measureScreen(page: Target): void {
    this.enqueue('measuring the screen', async () => {
      const zoom = await this.readExactly(page)
      learnScale(Number(await this.evaluate(page.sessionId, 'devicePixelRatio')) / zoom)
    })
  }

  private async read(page: Target): Promise<number> {
    return (this.seen = Math.round((await this.readExactly(page)) * 100) / 100)
  }

  private async readExactly({ sessionId }: Target): Promise<number> {
    const { cssVisualViewport } = await this.devtools.send('Page.getLayoutMetrics', undefined, { sessionId })
    return cssVisualViewport.zoom
  }

  private async apply({ targetId }: Target, factor: number): Promise<void> {
    const { devtools } = this
    const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId })
    const folder = await mkdtemp(path.join(this.profile, 'window-helper-'))
    let id: string | undefined
    try {
      for (const [name, text] of Object.entries(HELPER)) await writeFile(path.join(folder, name), text)
      id = (await devtools.send('Extensions.loadUnpacked', { path: folder })).id
      const worker = await this.startWorker(id)
      await this.evaluate(
        worker,
        `chrome.tabs.query({ windowId: ${windowId} }).then(([tab]) => chrome.tabs.setZoom(tab.id, ${factor}))`,
      )
    } catch (error) {
      if (error instanceof GoneError) throw error
      throw new Error('This browser lets its windows be zoomed only when it starts', { cause: error })
    } finally {
      if (id) await devtools.send('Extensions.uninstall', { id })
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    }
  }

  private async evaluate(sessionId: string, expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.devtools.send(
      'Runtime.evaluate',
      { expression, awaitPromise: true, returnByValue: true },
      { sessionId },
    )
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description)
    return result.value
  }

  /** The helper is there a moment before the browser has given it its powers. */
  private async startWorker(extension: string): Promise<string> {
    let worker: string | undefined
    for (const giveUpAt = Date.now() + PATIENCE_MS; Date.now() < giveUpAt; await delay(20)) {
      worker ??= await this.findWorker(extension)
      if (worker && (await this.evaluate(worker, 'Boolean(globalThis.chrome?.tabs)'))) return worker
    }
    throw new Error('The browser did not start the helper that zooms')
  }

  private async findWorker(extension: string): Promise<string | undefined> {
    const { devtools } = this
    const { targetInfos } = await devtools.send('Target.getTargets', { filter: [{ type: 'service_worker' }] })
    const found = targetInfos.find(({ url }) => url.startsWith(`chrome-extension://${extension}/`))
    if (!found) return undefined
    const { targetId } = found
    return (await devtools.send('Target.attachToTarget', { targetId, flatten: true })).sessionId
  }

  /** One after the other, so that nobody takes the way to a zoom for a wish of the user. */
  private enqueue(doing: string, action: () => Promise<void>): void {
    this.last = this.last.then(action).catch((error: unknown) => reportUnlessGone(error, doing))
  }
}

const isClose = (a: number, b: number): boolean => Math.abs(a - b) < CLOSE_ENOUGH

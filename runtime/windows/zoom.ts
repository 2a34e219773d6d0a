import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import type { DevTools } from '../browser/devtools'

/**
 * Only an extension may zoom a page as its user can. Ours is in the browser for a moment alone: the browser
 * keeps the zoom, for all pages of the same host and over restarts.
 */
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
const CLOSE_ENOUGH = 0.005

export function createZoom(devtools: DevTools): (target: Target, factor: number) => Promise<void> {
  let last: Promise<unknown> = Promise.resolve()

  async function zoom({ targetId, sessionId }: Target, factor: number): Promise<void> {
    const { cssVisualViewport } = await devtools.send('Page.getLayoutMetrics', undefined, { sessionId })
    if (Math.abs(cssVisualViewport.zoom - factor) < CLOSE_ENOUGH) return
    const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId })
    const folder = await mkdtemp(path.join(os.tmpdir(), 'window-helper-'))
    let id: string | undefined
    try {
      for (const [name, text] of Object.entries(HELPER)) await writeFile(path.join(folder, name), text)
      id = (await devtools.send('Extensions.loadUnpacked', { path: folder })).id
      const worker = await startWorker(id)
      await evaluate(
        worker,
        `chrome.tabs.query({ windowId: ${windowId} }).then(([tab]) => chrome.tabs.setZoom(tab.id, ${factor}))`,
      )
    } catch (error) {
      throw new Error('This browser does not let the application zoom its pages', { cause: error })
    } finally {
      if (id) await devtools.send('Extensions.uninstall', { id })
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    }
  }

  async function evaluate(sessionId: string, expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await devtools.send(
      'Runtime.evaluate',
      { expression, awaitPromise: true, returnByValue: true },
      { sessionId },
    )
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description)
    return result.value
  }

  /** The helper is there a moment before the browser has given it its powers. */
  async function startWorker(extension: string): Promise<string> {
    let worker: string | undefined
    for (const giveUpAt = Date.now() + PATIENCE_MS; Date.now() < giveUpAt; await delay(20)) {
      worker ??= await findWorker(extension)
      if (worker && (await evaluate(worker, 'Boolean(globalThis.chrome?.tabs)'))) return worker
    }
    throw new Error('The browser did not start the helper that zooms')
  }

  async function findWorker(extension: string): Promise<string | undefined> {
    const { targetInfos } = await devtools.send('Target.getTargets', { filter: [{ type: 'service_worker' }] })
    const found = targetInfos.find(({ url }) => url.startsWith(`chrome-extension://${extension}/`))
    if (!found) return undefined
    const { targetId } = found
    return (await devtools.send('Target.attachToTarget', { targetId, flatten: true })).sessionId
  }

  return (target, factor) => {
    const done = last.then(() => zoom(target, factor))
    last = done.catch(() => {})
    return done
  }
}

interface Target {
  targetId: string
  sessionId: string
}

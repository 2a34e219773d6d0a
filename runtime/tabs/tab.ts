import type { DevTools } from '../browser/devtools'
import type { Commands } from '../browser/protocol'
import type { Target } from '../windows/page'
import { FIRST_PAGE } from './proxy'
import type { AccessibleNode, ScreenshotOptions, Tab } from './types'

const LOAD_PATIENCE_MS = 10_000
const SCRIPT_PATIENCE_MS = 5_000
/** A long document takes the browser seconds, a very long one a minute. */
const PRINT_PATIENCE_MS = 300_000
/** In inches. */
const A4 = { paperWidth: 8.27, paperHeight: 11.69 }
const READABLE = 'DOMContentLoaded'

export class BrowserTab implements Tab {
  readonly id: string
  url = ''
  private readonly prepared: Promise<unknown>
  private readonly readable = new Set<string>()
  private onReadable = () => {}

  constructor(
    private readonly devtools: DevTools,
    private readonly target: Target,
  ) {
    this.id = target.targetId
    devtools.on('Page.lifecycleEvent', ({ frameId, loaderId, name }, session) => {
      if (session !== target.sessionId || frameId !== this.id || name !== READABLE) return
      this.readable.add(loaderId)
      this.onReadable()
    })
    devtools.on('Page.javascriptDialogOpening', ({ type }, session) => {
      // Nobody may be there to answer, and until then the page stands still.
      if (session === target.sessionId) this.answerDialog(type === 'beforeunload')
    })
    // The browser holds a new page until it is told to go on, and the page that has opened it as well.
    this.prepared = Promise.all([
      this.command('Page.enable'),
      this.command('Page.setLifecycleEventsEnabled', { enabled: true }),
      this.command('Runtime.runIfWaitingForDebugger'),
    ])
    this.prepared.catch(() => {}) // Whoever uses the tab hears of it.
  }

  async load(url: string, patienceMs = LOAD_PATIENCE_MS): Promise<void> {
    await this.prepared
    if (url.startsWith('file:')) await this.load(FIRST_PAGE, patienceMs)
    const late = Promise.withResolvers<never>()
    const timer = setTimeout(() => late.reject(new Error('Navigation timed out')), patienceMs)
    try {
      const { errorText, loaderId } = await Promise.race([
        this.command('Page.navigate', { url }, 0),
        late.promise,
      ])
      if (errorText) throw new Error(`Navigation failed: ${errorText}`)
      if (loaderId) await Promise.race([this.untilReadable(loaderId), late.promise])
    } finally {
      clearTimeout(timer)
    }
  }

  async evaluate<T>(expression: string, patienceMs = SCRIPT_PATIENCE_MS): Promise<T> {
    const question = { expression, awaitPromise: true, returnByValue: true, userGesture: true }
    const { result, exceptionDetails } = await this.command('Runtime.evaluate', question, patienceMs)
    if (exceptionDetails) {
      const { exception, text } = exceptionDetails
      throw new Error(exception?.description ?? (exception ? String(exception.value) : text))
    }
    return result.value as T
  }

  async captureScreenshot({ format = 'png', quality, fullPage = false }: ScreenshotOptions = {}) {
    const options = { format, captureBeyondViewport: fullPage, ...(format === 'jpeg' && { quality }) }
    return Buffer.from((await this.command('Page.captureScreenshot', options)).data, 'base64')
  }

  async readAccessibleTree(): Promise<AccessibleNode[]> {
    const { nodes } = await this.command('Accessibility.getFullAXTree')
    const depths = new Map<string, number>()
    return nodes.flatMap(({ nodeId, parentId = '', ignored, role, name, value }) => {
      const depth = depths.get(parentId) ?? 0
      depths.set(nodeId, ignored ? depth : depth + 1)
      if (ignored) return []
      const said = value && { value: String(value.value) }
      return [{ role: role?.value ?? '', name: name?.value ?? '', ...said, depth }]
    })
  }

  async printToPdf(): Promise<Buffer> {
    const wishes = { ...A4, printBackground: true, preferCSSPageSize: true } as const
    const order = { ...wishes, transferMode: 'ReturnAsStream' } as const
    const { stream: handle } = await this.command('Page.printToPDF', order, PRINT_PATIENCE_MS)
    const pieces: Buffer[] = []
    for (let isEnd = false; !isEnd;) {
      const { data, base64Encoded, eof } = await this.command('IO.read', { handle })
      pieces.push(Buffer.from(data, base64Encoded ? 'base64' : 'utf8'))
      isEnd = eof
    }
    await this.command('IO.close', { handle })
    return Buffer.concat(pieces)
  }

  async activate(): Promise<void> {
    await this.command('Page.bringToFront')
  }

  async close(): Promise<void> {
    await this.devtools.send('Target.closeTarget', { targetId: this.id })
  }

  private async untilReadable(loaderId: string): Promise<void> {
    while (!this.readable.has(loaderId)) {
      await new Promise<void>((resolve) => (this.onReadable = resolve))
    }
    this.readable.clear()
  }

  private answerDialog(accept: boolean): void {
    this.command('Page.handleJavaScriptDialog', { accept }).catch(() => {}) // It is gone, or the user was quicker.
  }

  private command<Method extends keyof Commands>(
    method: Method,
    params?: Commands[Method][0],
    patience?: number,
  ): Promise<Commands[Method][1]> {
    return this.devtools.send(method, params, { sessionId: this.target.sessionId, patience })
  }
}

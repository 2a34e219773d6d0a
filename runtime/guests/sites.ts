import { randomBytes } from 'node:crypto'

import { withholdBrowserKeys } from '../browser/browserKeys'
import { type DevTools, GoneError, reportUnlessGone } from '../browser/devtools'
import type { Commands, Events, HttpHeader } from '../browser/protocol'
import { Emitter } from '../emitter'
import { decisions } from '../server/guarded'
import { isOnPublicWeb } from '../server/whereabouts'
import type { AppWindow, Site, SiteEvents, SiteOptions, SiteState } from '../types'
import { SiteCookies } from './siteCookies'
import { accompanySite, adaptSite, findInSite, type FoundText, type SiteMessage } from './siteScript'

const WORLD = 'host'
const BINDING = 'tellHost'
const BETWEEN_LINKS_MS = 500

type Send = <Method extends keyof Commands>(
  method: Method,
  params?: Commands[Method][0],
) => Promise<Commands[Method][1]>

/**
 * Foreign sites that pages of ours show in frames, each as whole as in a browser: its logins last, windows that it
 * talks with open, and it can go back. It reaches neither the page around it nor anything else of ours.
 */
export class Sites {
  private readonly entering = new Map<string, FramedSite>()
  private readonly frames = new Map<string, FramedSite>()
  /** Also of the frames in a site. */
  private readonly sessions = new Map<string, FramedSite>()
  private readonly cookies: SiteCookies

  constructor(
    private readonly devtools: DevTools,
    /** Of our own pages. */
    private readonly origin: string,
    private readonly watchFrames: Commands['Target.setAutoAttach'][0],
  ) {
    this.cookies = new SiteCookies(devtools, origin)
    const on = <Event extends keyof Events>(
      event: Event,
      listener: (site: FramedSite, value: Events[Event], session: string) => void,
    ) =>
      devtools.on(event, (value, session = '') => {
        const site = this.sessions.get(session)
        if (site) listener(site, value, session)
      })
    on('Network.responseReceivedExtraInfo', (_, { blockedCookies }, session) => {
      this.cookies.keepBlocked(blockedCookies, session)
    })
    on('Fetch.requestPaused', (site, event, session) => {
      const isAnswered = event.responseStatusCode !== undefined || event.responseErrorReason !== undefined
      const decided = isAnswered ? this.answer(site, event, session) : this.letAsk(site, event, session)
      decided.catch((error) => reportUnlessGone(error, 'deciding what a site asks for'))
    })
    on('Runtime.bindingCalled', (site, { name, payload }) => {
      if (name === BINDING) site.hear(JSON.parse(payload) as SiteMessage)
    })
    on('Page.frameNavigated', (site, { frame }) => site.noteNavigation(frame))
    on('Page.navigatedWithinDocument', (site, event) => site.noteInnerNavigation(event))
    on('Page.frameStartedLoading', (site, { frameId }) => site.noteLoading(frameId, true))
    on('Page.frameStoppedLoading', (site, { frameId }) => site.noteLoading(frameId, false))
    on('Page.windowOpen', (site, event) => (site.lastWindow = event))
  }

  add(options: SiteOptions): Site {
    const host = `site-${randomBytes(16).toString('hex')}.localhost`
    const site = new FramedSite(`http://${host}/`, options)
    this.entering.set(host, site)
    return site
  }

  /** Asked for each document that a frame is about to load; true: it was answered here. */
  enter({ requestId, frameId, request }: Events['Fetch.requestPaused']): boolean {
    const { hostname } = new URL(request.url)
    const site = this.entering.get(hostname)
    if (site && (!site.frameId || site.frameId === frameId)) {
      site.frameId = frameId
      this.frames.set(frameId, site)
      // Shown from a frame of its own, the site's very first answer is already seen by us.
      const page = `<meta name="referrer" content="no-referrer"><script>location.replace(${JSON.stringify(site.options.url).replaceAll('<', '\\u003c')})</script>`
      const responseHeaders = [{ name: 'Content-Type', value: 'text/html; charset=utf-8' }]
      const body = Buffer.from(page).toString('base64')
      this.devtools
        .send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body })
        .catch((error) => reportUnlessGone(error, 'showing a site'))
      return true
    }
    const isOurs = request.url.startsWith(`${this.origin}/`)
    if (!this.frames.has(frameId) || !isOurs) return false
    // It would be one of our pages, with the rights of one and what the site has put into its address.
    this.devtools
      .send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      .catch((error) => reportUnlessGone(error, 'keeping a site from a page of ours'))
    return true
  }

  /** The browser has made a frame. False: it is none of a site. */
  watch({ sessionId, targetInfo }: Events['Target.attachedToTarget'], parent: string): boolean {
    const own = this.frames.get(targetInfo.targetId)
    const site = own ?? this.sessions.get(parent)
    if (!site) return false
    this.sessions.set(sessionId, site)
    const send: Send = (method, params) => this.devtools.send(method, params, { sessionId })
    if (own) site.send = send
    const patterns = (['Request', 'Response'] as const).map((stage) => ({
      urlPattern: '*',
      requestStage: stage,
    }))
    const accompany = `(${String(accompanySite)})(${JSON.stringify(site.options.heldKeys ?? [])})`
    const steps = [
      send('Page.enable'),
      send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      // What a worker of the site answers in its place would never come by here.
      send('Network.setBypassServiceWorker', { bypass: true }),
      send('Fetch.enable', { patterns }),
      send('Target.setAutoAttach', this.watchFrames),
      send('Runtime.enable'), // Else no new document gets the binding.
      send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
      send('Page.addScriptToEvaluateOnNewDocument', { source: `(${String(withholdBrowserKeys)})()` }),
      send('Page.addScriptToEvaluateOnNewDocument', { source: `(${String(adaptSite)})()` }),
      send('Page.addScriptToEvaluateOnNewDocument', { source: accompany, worldName: WORLD }),
      send('Runtime.runIfWaitingForDebugger'),
    ]
    Promise.all(steps).catch((error) => reportUnlessGone(error, 'watching a site'))
    return true
  }

  forget(sessionId: string): void {
    const site = this.sessions.get(sessionId)
    this.sessions.delete(sessionId)
    if (site && !site.isGone && ![...this.sessions.values()].includes(site)) {
      this.frames.delete(site.frameId)
      this.entering.delete(new URL(site.address).hostname)
      site.end()
    }
  }

  /** The site whose frame has asked for a window. */
  find = (frameId: string | undefined): FramedSite | undefined =>
    frameId === undefined ? undefined : (this.frames.get(frameId) ?? undefined)

  /** People sign in there, and the frame should know of it when it is told. */
  share = (sessionId: string, url: string): Promise<void> => this.cookies.copyFrom(sessionId, url)

  /**
   * Behind a proxy the browser doesn't keep the public web from this computer and its network, as it does elsewhere.
   * A site may lead there, as any link may, but asks for nothing there.
   */
  private async letAsk(
    site: FramedSite,
    { requestId, request, frameId, resourceType }: Events['Fetch.requestPaused'],
    sessionId: string,
  ): Promise<void> {
    const isLeading = resourceType === 'Document' && frameId === site.frameId
    const isRefused = !isLeading && (await isPublic(site.getState().url)) && !(await isPublic(request.url))
    await (isRefused
      ? this.devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, { sessionId })
      : this.devtools.send('Fetch.continueRequest', { requestId }, { sessionId }))
  }

  private async answer(
    site: FramedSite,
    event: Events['Fetch.requestPaused'],
    sessionId: string,
  ): Promise<void> {
    const {
      requestId,
      frameId,
      resourceType,
      responseStatusCode: responseCode = 0,
      responseHeaders = [],
    } = event
    const send: Send = (method, params) => this.devtools.send(method, params, { sessionId })
    await this.cookies.settled()
    const isPage =
      resourceType === 'Document' && responseCode >= 200 && (responseCode < 300 || responseCode >= 400)
    const admitted = isPage ? admit(responseHeaders, this.origin, frameId === site.frameId) : responseHeaders
    if (admitted === responseHeaders || isDownload(responseHeaders)) {
      await send('Fetch.continueRequest', { requestId })
      return
    }
    const { body, base64Encoded } = await send('Fetch.getResponseBody', { requestId })
    await send('Fetch.fulfillRequest', {
      requestId,
      responseCode,
      responseHeaders: admitted,
      body: base64Encoded ? body : Buffer.from(body).toString('base64'),
    })
  }
}

/** Also true for what goes nowhere, such as "data:". */
const isPublic = async (url: string): Promise<boolean> =>
  !/^https?:/.test(url) || isOnPublicWeb(new URL(url), await decisions.proxyRoute(url))

const isDownload = (headers: readonly HttpHeader[]): boolean =>
  headers.some(({ name, value }) => /^content-disposition$/i.test(name) && /^\s*attachment/i.test(value))

/**
 * Lets the page of the application stand around the site, and nobody else whom the site refuses. The same list when
 * nothing in it forbids that.
 */
export function admit(headers: HttpHeader[], origin: string, isOutermost: boolean): HttpHeader[] {
  let isChanged = false
  let hasAncestors = false
  const change = <Value>(value: Value): Value => {
    isChanged = true
    return value
  }
  const policies = headers.map((header) => {
    if (!/^content-security-policy$/i.test(header.name)) return header
    const value = header.value.replace(
      /(^|[;,]\s*)frame-ancestors\b([^;,]*)/gi,
      (_, start: string, list: string) => {
        hasAncestors = true
        const isNobody = /^\s*('none'\s*)?$/i.test(list)
        return change(
          isOutermost
            ? `${start}frame-ancestors ${origin}`
            : `${start}frame-ancestors${list}${isNobody ? '' : ` ${origin}`}`,
        )
      },
    )
    return { ...header, value }
  })
  const admitted = policies.flatMap((header) => {
    if (!/^x-frame-options$/i.test(header.name)) return [header]
    if (isOutermost || hasAncestors) return change([])
    if (!/^\s*sameorigin\s*$/i.test(header.value)) return [header]
    return change([{ name: 'Content-Security-Policy', value: `frame-ancestors 'self' ${origin}` }])
  })
  return isChanged ? admitted : headers
}

class FramedSite implements Site {
  private readonly events = new Emitter<SiteEvents>()
  frameId = ''
  isGone = false
  lastWindow: Events['Page.windowOpen'] = { url: '', windowFeatures: [], userGesture: false }
  send: Send = () => Promise.reject(new GoneError('The site is not shown yet'))

  private state: SiteState
  /** Where it has been. The window's own history is one for all its frames. */
  private readonly visits: string[] = []
  private place = -1
  /** What the site does to get to its next page, or where we have sent it. */
  private leaving: NavigationType | number = 'push'
  private followedAt = -Infinity

  constructor(
    readonly address: string,
    readonly options: SiteOptions,
  ) {
    this.state = {
      url: options.url,
      title: '',
      canGoBack: false,
      canGoForward: false,
      isLoading: true,
      hasFailed: false,
    }
  }

  on: Site['on'] = (event, listener) => this.events.on(event, listener)
  once: Site['once'] = (event, listener) => this.events.once(event, listener)
  getState = (): SiteState => this.state

  async go(step: -1 | 1): Promise<void> {
    const url = this.visits[this.place + step]
    if (url === undefined) return
    this.leaving = this.place + step
    await this.send('Page.navigate', { url })
  }

  async reload(): Promise<void> {
    await this.send('Page.navigate', { url: this.state.url })
  }

  async find(text: string, step: 1 | -1 = 1): Promise<FoundText> {
    const frame = { frameId: this.frameId, worldName: WORLD }
    const { executionContextId: contextId } = await this.send('Page.createIsolatedWorld', frame)
    const expression = `(${String(findInSite)})(${JSON.stringify(text)}, ${step})`
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      contextId,
      returnByValue: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value as FoundText
  }

  // ---- what the browser tells of it ---------------------------------------------------------------------

  hear(message: SiteMessage): void {
    if ('title' in message) this.change({ title: message.title })
    else if ('leaving' in message)
      this.leaving = typeof this.leaving === 'number' ? this.leaving : message.leaving
    else if ('key' in message) this.events.emit('key', message.key)
    else this.follow(message.link)
  }

  noteNavigation({
    id,
    url,
    urlFragment = '',
    unreachableUrl,
  }: Events['Page.frameNavigated']['frame']): void {
    if (id !== this.frameId || url === this.address) return
    this.visit(unreachableUrl ?? url + urlFragment)
    this.change({ title: '', hasFailed: unreachableUrl !== undefined })
  }

  noteInnerNavigation({ frameId, url }: Events['Page.navigatedWithinDocument']): void {
    if (frameId === this.frameId) this.visit(url)
  }

  noteLoading(frameId: string, isLoading: boolean): void {
    if (frameId === this.frameId) this.change({ isLoading })
  }

  /** The browser has opened a window for it; `origin` is that of our own pages. */
  mayKeepWindow(origin: string): boolean {
    const { url, windowFeatures, userGesture } = this.lastWindow
    if (url.startsWith(`${origin}/`)) return false
    const isBlank = !url || url === 'about:blank'
    return userGesture && (isBlank || (/^https?:/.test(url) && windowFeatures.length > 0))
  }

  adopt(window: AppWindow): void {
    this.events.emit('window-opened', window)
  }

  end(): void {
    this.isGone = true
    this.events.emit('gone', undefined)
    this.events.removeAll()
  }

  private visit(url: string): void {
    const { leaving, visits } = this
    this.leaving = 'push'
    if (typeof leaving === 'number') this.place = leaving
    else if (leaving === 'traverse' && visits.includes(url)) this.place = visits.lastIndexOf(url)
    else if (leaving === 'push' && url !== visits[this.place]) visits.splice(++this.place, Infinity, url)
    else this.place = Math.max(this.place, 0)
    visits[this.place] = url
    this.change({ url, canGoBack: this.place > 0, canGoForward: this.place < visits.length - 1 })
  }

  /** One click opens one page. */
  private follow(url: string): void {
    const now = performance.now()
    if (now - this.followedAt < BETWEEN_LINKS_MS || !/^https?:/.test(url)) return
    this.followedAt = now
    this.events.emit('link', url)
  }

  private change(changes: Partial<SiteState>): void {
    this.state = { ...this.state, ...changes }
    this.events.emit('changed', this.state)
  }
}

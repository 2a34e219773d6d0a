import { type DevTools, reportUnlessGone } from '../browser/devtools'
import type { Commands, Events } from '../browser/protocol'
import type { GuestOptions, Site, SiteOptions } from '../types'
import type { Guest, GuestPages } from './guestPages'
import { Sites } from './sites'

/** The page around a guest. */
interface Host {
  command: (method: 'Target.setAutoAttach', params: Watch) => Promise<unknown>
}

type Watch = Commands['Target.setAutoAttach'][0]
const WATCH: Watch = {
  autoAttach: true,
  waitForDebuggerOnStart: true,
  flatten: true,
  // Workers as well: left out here, they would wait all the same, and nobody could let them go on.
  filter: [{ type: 'iframe' }, { type: 'worker' }, { type: 'shared_worker' }, { type: 'service_worker' }],
}

const BETWEEN_LINKS_MS = 1_000

/** No policy stops calls, which reach any address through the proxy, and carry what the page tells them. */
const NO_CALLS =
  'for (const name of ["RTCPeerConnection", "webkitRTCPeerConnection"]) delete globalThis[name]'

/**
 * Keeps the guests where they are. Their content policy stops most of what they try; their way elsewhere, and what
 * those with a network ask for, is decided here.
 */
export class Guests {
  /** For good: a frame that has had a guest never shows anything but guests. */
  private readonly frames = new Map<string, Guest>()
  private readonly sessions = new Map<string, Guest>()
  private readonly watchedHosts = new WeakSet<Host>()
  private followedAt = -Infinity
  readonly sites: Sites

  constructor(
    private readonly devtools: DevTools,
    private readonly pages: GuestPages,
    origin: string,
  ) {
    this.sites = new Sites(devtools, origin, WATCH)
    devtools.on('Target.attachedToTarget', (event, session = '') => {
      const { type } = event.targetInfo
      if (type.endsWith('worker')) this.release(event)
      else if (type === 'iframe' && !this.sites.watch(event, session)) this.watch(event)
    })
    devtools.on('Target.detachedFromTarget', ({ sessionId }) => this.forget(sessionId))
    devtools.on('Fetch.requestPaused', (event, sessionId = '') => {
      const guest = this.sessions.get(sessionId)
      if (guest) this.decideRequest(event, sessionId, guest)
    })
    devtools.on('Page.windowOpen', ({ url, userGesture }, sessionId = '') => {
      const guest = this.sessions.get(sessionId)
      if (guest && userGesture) this.follow(url, guest)
    })
  }

  async add(host: Host, options: GuestOptions): Promise<string> {
    await this.watchFrames(host)
    return `http://${this.pages.add(options).host}/`
  }

  async addSite(host: Host, options: SiteOptions): Promise<Site> {
    await this.watchFrames(host)
    return this.sites.add(options)
  }

  private async watchFrames(host: Host): Promise<void> {
    if (this.watchedHosts.has(host)) return
    await host.command('Target.setAutoAttach', WATCH)
    this.watchedHosts.add(host)
  }

  /** Asked for each document that a frame is about to load. */
  mayLoad(frameId: string, url: string): boolean {
    const guest = URL.canParse(url) && this.pages.find(new URL(url).hostname)
    if (!guest) return !this.frames.has(frameId)
    if (guest.frameId) return false
    guest.frameId = frameId
    this.frames.set(frameId, guest)
    return true
  }

  private release({ sessionId }: Events['Target.attachedToTarget']): void {
    this.devtools
      .send('Runtime.runIfWaitingForDebugger', undefined, { sessionId })
      .catch((error) => reportUnlessGone(error, 'starting a worker'))
  }

  /** The browser has made a frame for a foreign page, of which nothing runs yet. */
  private watch({ sessionId, targetInfo }: Events['Target.attachedToTarget']): void {
    const send = <Method extends keyof Commands>(method: Method, params?: Commands[Method][0]) =>
      this.devtools.send(method, params, { sessionId })
    const guest = this.frames.get(targetInfo.targetId)
    const steps: Promise<unknown>[] = []
    if (guest) {
      this.sessions.set(sessionId, guest)
      steps.push(
        send('Page.enable'),
        // Also in what the page makes of itself later, and in its frames.
        send('Page.addScriptToEvaluateOnNewDocument', { source: NO_CALLS, runImmediately: true }),
        send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      )
    }
    steps.push(send('Runtime.runIfWaitingForDebugger'))
    Promise.all(steps).then(
      () => guest?.watched.resolve(),
      (error) => reportUnlessGone(error, 'watching a guest'),
    )
  }

  /** The server asks in the frame's place, so it knows whose request it is; the page notices nothing. */
  private decideRequest(event: Events['Fetch.requestPaused'], sessionId: string, { host }: Guest): void {
    const { requestId, request, resourceType } = event
    const isOwn = request.url.startsWith(`http://${host}/`)
    const url = isOwn ? request.url : `http://${host}/?to=${encodeURIComponent(request.url)}`
    const answer =
      resourceType === 'Document'
        ? this.devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, { sessionId })
        : this.devtools.send('Fetch.continueRequest', { requestId, url }, { sessionId })
    answer.catch((error) => reportUnlessGone(error, 'judging a request'))
  }

  /** One click opens one page: a guest's scripts could ask for any number. */
  private follow(url: string, { host, options }: Guest): void {
    const now = performance.now()
    const hostname = URL.parse(url)?.hostname
    if (now - this.followedAt < BETWEEN_LINKS_MS || !hostname || hostname === host) return
    this.followedAt = now
    options.onLink?.(url)
  }

  private forget(sessionId: string): void {
    const guest = this.sessions.get(sessionId)
    this.sessions.delete(sessionId)
    this.sites.forget(sessionId)
    if (guest) this.pages.remove(guest)
  }
}

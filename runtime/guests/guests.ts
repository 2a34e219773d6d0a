import { type DevTools, GoneError } from '../browser/devtools'
import type { Commands, Events } from '../browser/protocol'
import { reportError } from '../errors'
import type { GuestOptions } from '../types'
import type { Guest, GuestPages } from './guestPages'

/** The page around a guest. */
interface Host {
  command: (method: 'Target.setAutoAttach', params: Watch) => Promise<unknown>
}

type Watch = Commands['Target.setAutoAttach'][0]
const WATCH: Watch = {
  autoAttach: true,
  waitForDebuggerOnStart: true,
  flatten: true,
  filter: [{ type: 'iframe' }],
}

/**
 * Keeps the guests where they are. Their content policy stops most of what they try; their way elsewhere, and what
 * those with a network ask for, is decided here.
 */
export class Guests {
  /** For good: a frame that has had a guest never shows anything but guests. */
  private readonly frames = new Map<string, Guest>()
  private readonly sessions = new Map<string, Guest>()
  private readonly watchedHosts = new WeakSet<Host>()

  constructor(
    private readonly devtools: DevTools,
    private readonly pages: GuestPages,
  ) {
    devtools.on('Target.attachedToTarget', (event) => this.watch(event))
    devtools.on('Target.detachedFromTarget', ({ sessionId }) => this.forget(sessionId))
    devtools.on('Fetch.requestPaused', (event, sessionId = '') => {
      const guest = this.sessions.get(sessionId)
      if (guest) this.judge(event, sessionId, guest)
    })
  }

  async add(host: Host, options: GuestOptions): Promise<string> {
    if (options.mayRequest && !this.watchedHosts.has(host)) {
      await host.command('Target.setAutoAttach', WATCH)
      this.watchedHosts.add(host)
    }
    return `http://${this.pages.add(options).host}/`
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

  /** The browser has made a frame for a foreign page, of which nothing runs yet. */
  private watch({ sessionId, targetInfo }: Events['Target.attachedToTarget']): void {
    if (targetInfo.type !== 'iframe') return
    const guest = this.frames.get(targetInfo.targetId)
    const isJudged = guest?.mayRequest
      ? this.devtools.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }, { sessionId })
      : Promise.resolve()
    if (guest) this.sessions.set(sessionId, guest)
    const goOn = this.devtools.send('Runtime.runIfWaitingForDebugger', undefined, { sessionId })
    Promise.all([isJudged, goOn]).then(
      () => guest?.watched.resolve(),
      (error) => this.report(error, 'watching a guest'),
    )
  }

  /** The server asks in the frame's place, so it knows whose request it is; the page notices nothing. */
  private judge(event: Events['Fetch.requestPaused'], sessionId: string, { host }: Guest): void {
    const { requestId, request, resourceType } = event
    const answer =
      resourceType === 'Document'
        ? this.devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, { sessionId })
        : this.devtools.send(
            'Fetch.continueRequest',
            { requestId, url: `http://${host}/?to=${encodeURIComponent(request.url)}` },
            { sessionId },
          )
    answer.catch((error) => this.report(error, 'judging a request'))
  }

  private forget(sessionId: string): void {
    const guest = this.sessions.get(sessionId)
    this.sessions.delete(sessionId)
    if (guest) this.pages.remove(guest)
  }

  private report(error: unknown, doing: string): void {
    // The guest may have gone meanwhile; then there is nothing left to answer.
    if (!(error instanceof GoneError) && !/invalid interceptionid/i.test(String(error)))
      reportError(error, doing)
  }
}

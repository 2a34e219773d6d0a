import type { DevTools } from '../browser/devtools'
import type { BlockedCookie, Cookie } from '../browser/protocol'

/** What a browser has against the cookies of a site for no other reason than that the site is in a frame. */
const FRAMED =
  /^(SameSite(Strict|Lax|UnspecifiedTreatedAsLax|NoneInsecure)|SchemefulSameSite\w+|UserPreferences|ThirdParty\w+)$/

/**
 * Sites in frames would forget who has signed in: a browser keeps their cookies only when these ask for a place of
 * their own under the page around. This puts all of them there.
 */
export class SiteCookies {
  private pending = new Set<Promise<unknown>>()
  private readonly partitionKey: { topLevelSite: string; hasCrossSiteAncestor: true }

  constructor(
    private readonly devtools: DevTools,
    topLevelSite: string,
  ) {
    this.partitionKey = { topLevelSite, hasCrossSiteAncestor: true }
  }

  /** Of an answer that has just come. */
  keepBlocked(blocked: readonly BlockedCookie[], sessionId: string): void {
    const cookies = blocked
      .filter(({ blockedReasons }) => blockedReasons.every((reason) => FRAMED.test(reason)))
      .flatMap(({ cookie }) => cookie ?? [])
    const isOver = ({ session, expires }: Cookie) => !session && expires * 1_000 <= Date.now()
    for (const { name, domain, path } of cookies.filter(isOver)) {
      const cookie = { name, domain, path, partitionKey: this.partitionKey }
      this.note(this.devtools.send('Network.deleteCookies', cookie, { sessionId }))
    }
    this.keep(cookies.filter((cookie) => !isOver(cookie)))
  }

  /** What the site has stored while a window of its own showed it: people sign in there. */
  async copyFrom(sessionId: string, url: string): Promise<void> {
    const { cookies } = await this.devtools.send('Network.getCookies', { urls: [url] }, { sessionId })
    this.keep(cookies.filter(({ partitionKey }) => !partitionKey))
    await this.settled()
  }

  /** Whoever reads an answer finds its cookies in place. */
  async settled(): Promise<void> {
    await Promise.all(this.pending)
  }

  private keep(cookies: readonly Cookie[]): void {
    if (cookies.length === 0) return
    const kept = cookies.map((cookie) => {
      const { name, value, domain, path, expires, session, httpOnly, sourceScheme, sourcePort } = cookie
      const scheme = sourceScheme === 'NonSecure' ? 'http' : 'https'
      const port = sourcePort > 0 ? `:${sourcePort}` : ''
      return {
        name,
        value,
        url: `${scheme}://${domain.replace(/^\./, '')}${port}/`,
        // Without a domain it is for this very host.
        ...(domain.startsWith('.') && { domain }),
        path,
        ...(!session && { expires }),
        httpOnly,
        secure: true,
        sameSite: 'None' as const,
        partitionKey: this.partitionKey,
      }
    })
    // Together, one that no browser would keep would take the others with it.
    for (const cookie of kept) this.note(this.devtools.send('Storage.setCookies', { cookies: [cookie] }))
  }

  /** A cookie that can't be kept is none: so do browsers. */
  private note(change: Promise<unknown>): void {
    const done = change.catch(() => {}).finally(() => this.pending.delete(done))
    this.pending.add(done)
  }
}

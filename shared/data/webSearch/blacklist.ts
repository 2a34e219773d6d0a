/**
 * Websites that are excluded from search results: match patterns as in browser extensions, or /regular expressions/.
 * The settings page validates entries with the same rules that the search applies.
 */

export type BlacklistRule = (url: URL) => boolean

type MatchPattern = { allURLs: true } | { allURLs: false; scheme: string; host: string; path: string }

const SCHEME = String.raw`\*|[a-z][a-z0-9+.-]*`
const LABEL = '[a-z0-9](?:[a-z0-9-]*[a-z0-9])?'
const HOST = String.raw`(?:\*|${LABEL})(?:\.${LABEL})*`
const PATH = String.raw`/(?:[a-z0-9*._~:/?[\]!$&'()+,;=@-]|%[0-9a-f]{2})*`
const MATCH_PATTERN = new RegExp(`^(${SCHEME})://(${HOST})(${PATH})$`, 'i')

const SUPPORTED_SCHEMES = ['http', 'https']

function parseMatchPattern(text: string): MatchPattern | null {
  if (text === '<all_urls>') return { allURLs: true }
  const found = MATCH_PATTERN.exec(text)
  if (!found) return null
  return { allURLs: false, scheme: found[1]!.toLowerCase(), host: found[2]!.toLowerCase(), path: found[3]! }
}

/** Compiles an entry; throws an error with the reason when it is invalid. */
export function compileBlacklistEntry(entry: string): BlacklistRule {
  const text = entry.trim()
  if (text.startsWith('/') && text.endsWith('/')) {
    // An empty expression would match every page and hide all results.
    if (text.length < 3) throw new Error('The regular expression is empty')
    const expression = new RegExp(text.slice(1, -1), 'i')
    return ({ origin, pathname, search }) => expression.test(origin + pathname + search)
  }
  const pattern = parseMatchPattern(text)
  if (!pattern) throw new Error(`Invalid match pattern: ${text}`)
  if (!pattern.allURLs && !['*', ...SUPPORTED_SCHEMES].includes(pattern.scheme)) {
    throw new Error(`Unsupported scheme: ${pattern.scheme}`)
  }
  return (url) => matchesPattern(pattern, url)
}

function matchesPattern(pattern: MatchPattern, url: URL): boolean {
  const scheme = url.protocol.slice(0, -1)
  if (pattern.allURLs) return SUPPORTED_SCHEMES.includes(scheme)
  const isScheme = pattern.scheme === '*' ? SUPPORTED_SCHEMES.includes(scheme) : pattern.scheme === scheme
  return (
    isScheme &&
    testHost(pattern.host, url.hostname.toLowerCase()) &&
    testPath(pattern.path, url.pathname + url.search)
  )
}

function testHost(pattern: string, host: string): boolean {
  if (pattern === '*') return true
  if (!pattern.startsWith('*.')) return pattern === host
  return host === pattern.slice(2) || host.endsWith(pattern.slice(1))
}

/** Matches a path with "*" wildcards: the parts between them must occur in this order. */
function testPath(pattern: string, path: string): boolean {
  const [first = '', ...pieces] = pattern.split('*')
  const last = pieces.pop()
  if (last === undefined) return path === pattern
  if (!path.startsWith(first)) return false
  let at = first.length
  for (const piece of pieces) {
    const found = path.indexOf(piece, at)
    if (found < 0) return false
    at = found + piece.length
  }
  return path.slice(at).endsWith(last)
}

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { sanitizeRemoteUrl } from '../../services/network/remoteAddress'

const logger = loggerService.withContext('KnowledgeWebPage')

interface KnowledgeWebPage {
  title: string
  markdown: string
}

const FETCH_TIMEOUT_MS = 60_000
/** Pages that are read at once, over all bases. */
const FETCHES_AT_ONCE = 3

/** The page as Markdown, by the application's own readers. */
export async function fetchKnowledgeWebPage(
  address: string,
  signal?: AbortSignal,
): Promise<KnowledgeWebPage> {
  try {
    const url = sanitizeKnowledgeUrl(address)
    // The reader is a service outside, which must not hear of the person's own network.
    sanitizeRemoteUrl(url)
    return await takeTurn(async () => {
      signal?.throwIfAborted()
      const { results } = await application
        .get('WebSearchService')
        .fetchUrlsUnprocessed(
          { providerId: 'jina', urls: [url] },
          { signal: AbortSignal.any([AbortSignal.timeout(FETCH_TIMEOUT_MS), ...(signal ? [signal] : [])]) },
        )
      const [page] = results
      if (!page) throw new Error(`Knowledge web fetch returned no result for ${url}`)
      return { title: page.title.trim(), markdown: page.content.trim() }
    })
  } catch (error) {
    logger.error(`Failed to load knowledge web page: ${address}`, error)
    throw error
  }
}

/** In its normal spelling; a bare host stays without the slash that it was written without. */
function sanitizeKnowledgeUrl(address: string): string {
  const url = URL.parse(address)
  if (!url || !/^https?:$/.test(url.protocol)) throw new Error(`Invalid knowledge url: ${address}`)
  const isBareHost = url.pathname === '/' && !url.search && !url.hash && !address.trim().endsWith('/')
  return isBareHost ? url.href.replace(/\/$/, '') : url.href
}

let running = 0
const waiting: (() => void)[] = []

async function takeTurn<Result>(work: () => Promise<Result>): Promise<Result> {
  if (running >= FETCHES_AT_ONCE) await new Promise<void>((resolve) => waiting.push(resolve))
  else running += 1
  try {
    return await work()
  } finally {
    // Whoever waits longest takes over the place.
    const next = waiting.shift()
    if (next) next()
    else running -= 1
  }
}

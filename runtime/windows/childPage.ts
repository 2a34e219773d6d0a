import { type DevTools, reportUnlessGone } from '../browser/devtools'
import type { Events } from '../browser/protocol'
import type { Unsubscribe } from '../types'
import type { Target } from './page'

/** Its scripts see the page, and the page doesn't see them. */
const WORLD = 'host'
const OPENER_POLICY = 'cross-origin-opener-policy'
const BINDING = 'openOutside'

declare const openOutside: (url: string) => void

/** Runs in the page: the window has no address bar, so its title says whose page this is. */
function accompanyPage(): void {
  const world = globalThis as { isAccompanied?: boolean }
  if (window !== window.top || !/^https?:/.test(location.protocol) || world.isAccompanied) return
  world.isAccompanied = true
  const nameHost = () => {
    const { title } = document
    if (!title.startsWith(location.host))
      document.title = title ? `${location.host} – ${title}` : location.host
  }
  const onClick = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement)
    if (event.defaultPrevented || event.button > 1 || !link?.href) return
    const opensWindow =
      link.target === '_blank' || event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    if (!opensWindow) return
    event.preventDefault()
    openOutside(link.href)
  }
  addEventListener('click', onClick)
  addEventListener('auxclick', onClick)
  const watchTitle = () => {
    nameHost()
    const what = { childList: true, subtree: true, characterData: true }
    new MutationObserver(nameHost).observe(document.head, what)
  }
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', watchTitle)
  else watchTitle()
}

/**
 * For the window that a page opens to talk with, a sign-in for instance: it stays in touch with its opener, also
 * where its page forbids that to the browser, and its links to further windows come to `onLink`. The commands are
 * sent before it returns. `onAnswer` may hold up each answer that the page gets.
 */
export function accompany(
  devtools: DevTools,
  { sessionId, targetId: frameId }: Target,
  onLink: (url: string) => void,
  onAnswer: (url: string) => Promise<unknown>,
): { ready: Promise<unknown>; stop: Unsubscribe } {
  const patterns = ['Document', 'Fetch', 'XHR'].map((resourceType) => {
    return { resourceType, requestStage: 'Response' as const }
  })
  const source = `(${String(accompanyPage)})()`
  const script = { source, worldName: WORLD }
  const ready = Promise.all([
    devtools.send('Fetch.enable', { patterns }, { sessionId }),
    devtools.send('Runtime.enable', undefined, { sessionId }), // Else no new document gets the binding.
    devtools.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }, { sessionId }),
    devtools.send('Page.addScriptToEvaluateOnNewDocument', script, { sessionId }),
  ])
  /** A page of the opener's own site takes over the empty window as it is, and gets no new scripts. */
  const accompanyFirst = async () => {
    const world = { frameId, worldName: WORLD }
    const { executionContextId: contextId } = await devtools.send('Page.createIsolatedWorld', world, {
      sessionId,
    })
    await devtools.send('Runtime.evaluate', { expression: source, contextId }, { sessionId })
  }
  const stops = [
    devtools.on('Page.domContentEventFired', (_, session) => {
      if (session !== sessionId) return
      accompanyFirst().catch(() => {}) // It has gone on already, and the next page has its script.
    }),
    devtools.on('Runtime.bindingCalled', ({ name, payload }, session) => {
      if (session === sessionId && name === BINDING) onLink(payload)
    }),
    devtools.on('Fetch.requestPaused', (answer, session) => {
      if (session !== sessionId) return
      onAnswer(answer.request.url)
        .then(() => passOn(devtools, sessionId, answer))
        .catch((error: unknown) => reportUnlessGone(error, 'answering a sign-in page'))
    }),
  ]
  return { ready, stop: () => stops.forEach((stop) => stop()) }
}

/** The browser takes changed headers only with an answer that is ours as a whole. */
async function passOn(
  devtools: DevTools,
  sessionId: string,
  answer: Events['Fetch.requestPaused'],
): Promise<void> {
  const { requestId, request, resourceType, responseStatusCode: responseCode, responseHeaders = [] } = answer
  const kept = responseHeaders.filter(({ name }) => name.toLowerCase() !== OPENER_POLICY)
  if (resourceType !== 'Document' || !responseCode || kept.length === responseHeaders.length) {
    await devtools.send('Fetch.continueRequest', { requestId }, { sessionId })
    return
  }
  const next = kept.find(({ name }) => name.toLowerCase() === 'location')?.value
  if (next && responseCode < 304) {
    // Of a redirect the browser has obeyed the policy already: the page that is there goes on by itself.
    const expression = `location.replace(${JSON.stringify(new URL(next, request.url).href)})`
    await devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, { sessionId })
    await devtools.send('Runtime.evaluate', { expression }, { sessionId })
    return
  }
  const body = await readBody(devtools, sessionId, requestId)
  const changed = { requestId, responseCode, responseHeaders: kept, body }
  await devtools.send('Fetch.fulfillRequest', changed, { sessionId })
}

async function readBody(devtools: DevTools, sessionId: string, requestId: string): Promise<string> {
  const { body, base64Encoded } = await devtools.send('Fetch.getResponseBody', { requestId }, { sessionId })
  return base64Encoded ? body : Buffer.from(body).toString('base64')
}

import { readFileSync, statSync } from 'node:fs'

import { connectPage, type PageIdentity } from '../server/client'
import { createCodec } from '../server/codec'
import { createLink } from '../server/link'

/**
 * For the top frame of every page: a close that may be refused needs somebody who objects, and the browser then
 * asks this process. It darkens the page for that moment, so a page that only goes elsewhere doesn't object.
 */
export const guardSource = `if (window === window.top) {
  let leaving = -Infinity
  navigation.addEventListener('navigate', ({ destination }) => {
    if (!destination.sameDocument) leaving = performance.now()
  })
  addEventListener('beforeunload', (event) => {
    if (performance.now() - leaving > 100) event.preventDefault()
  })
}`

const bridges = new Map<string, { changed: number; source: string }>()

function readBridge(file: string): string {
  const { mtimeMs: changed } = statSync(file)
  const known = bridges.get(file)
  if (known?.changed === changed) return known.source
  const source = readFileSync(file, 'utf8')
  bridges.set(file, { changed, source })
  return source
}

/**
 * The bridge with its transport, for the top frame of the application's own pages alone. Both addresses that it
 * compares can't be forged by a page.
 */
export function bridgeSource(file: string, origin: string, identity: PageIdentity): string {
  // The functions travel as their own source text.
  const [connect, codec, link] = [connectPage, createCodec, createLink].map(String)
  return `if (window === window.top && location.origin === ${JSON.stringify(origin)}) {
  ((pageTransport) => {
${readBridge(file)}
  })((${connect})(${JSON.stringify(identity)}, (${codec})(), (${link})()))
}`
}

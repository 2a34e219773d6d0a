/**
 * Documents bring styles of their own, which must neither reach the application nor load anything: their pages stand
 * in a frame without scripts and without network, and everything in it is done from here.
 */
const POLICY = "default-src 'none'; img-src data:; font-src data:; style-src 'unsafe-inline'"

export const PAPER = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}"><style>
html { scrollbar-width: thin; scrollbar-color: #8888 transparent }
body { margin: 0; padding: 20px; display: flex; flex-direction: column; align-items: safe center; gap: 20px }
.sheet { flex: none; zoom: var(--zoom); background: white; color: black; box-shadow: 0 1px 3px #0003, 0 4px 12px #0002; overflow: hidden }
</style><body>`

const SAFE_HYPERLINK_PROTOCOLS: ReadonlySet<string> = new Set(['http:', 'https:', 'mailto:'])

/** Links lead to the browser or to another place of the document; of all others only the text stays. */
export function sanitizeHyperlinks(body: ParentNode): void {
  for (const link of body.querySelectorAll('a[href]')) {
    const address = link.getAttribute('href')!
    const isOwn = address.startsWith('#')
    if (!isOwn && !SAFE_HYPERLINK_PROTOCOLS.has(URL.parse(address)?.protocol ?? '')) {
      link.removeAttribute('href')
    }
    link.setAttribute('rel', 'noopener noreferrer')
  }
}

export function followLink(event: MouseEvent, open: (address: string) => void): void {
  const link = (event.target as Element).closest('a[href]')
  if (!link) return
  event.preventDefault()
  const address = link.getAttribute('href')!
  if (!address.startsWith('#')) return open(address)
  link.ownerDocument.getElementById(decodeURIComponent(address.slice(1)))?.scrollIntoView()
}

/** The page that a reader looks at: the last one that has come up to the upper third. */
export function findCurrentPage(pages: readonly HTMLElement[], height: number): number {
  const index = pages.findLastIndex((page) => page.getBoundingClientRect().top <= height / 3)
  return pages.length === 0 ? 0 : Math.max(0, index) + 1
}

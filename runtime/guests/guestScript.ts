/** What a guest page tells the page around it, by `postMessage`. Its own scripts could say the same. */
export type GuestMessage =
  | { guest: 'height'; value: number }
  /** Somebody clicked a link, or a script wanted a new window. */
  | { guest: 'open'; value: string }

/**
 * Runs in every guest page before its own scripts. Its source text is sent there, so it may use nothing outside
 * of itself.
 */
export function tellHost(): void {
  const SETTLED_MS = 1_000
  const tell = (message: GuestMessage) => parent.postMessage(message, '*')

  let lastHeight = 0
  let lastRoom = 0
  /** Frames out of sight know no height until they are seen. */
  function measure(): void {
    const root = document.documentElement
    const isTooLong = root.scrollHeight > innerHeight + 1
    const height = Math.ceil(isTooLong ? Math.max(root.scrollHeight, root.offsetHeight) : root.offsetHeight)
    // A page that wants a bit more than the whole frame would make it grow for ever.
    const onlyFollows = height - lastHeight === innerHeight - lastRoom
    if (height > 0 && height !== lastHeight && !onlyFollows) tell({ guest: 'height', value: height })
    lastHeight = height
    lastRoom = innerHeight
  }
  addEventListener('load', () => {
    measure()
    setTimeout(measure, SETTLED_MS)
  })
  addEventListener('resize', measure)
  document.addEventListener('DOMContentLoaded', () => {
    const observer = new ResizeObserver(measure)
    observer.observe(document.documentElement)
    observer.observe(document.body)
  })

  const openOutside = (url: string) => tell({ guest: 'open', value: new URL(url, document.baseURI).href })
  const onClick = (event: MouseEvent) => {
    const path = event.composedPath()
    const link = path.find((node) => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement)
    const leadsOut = link?.href && /^(https?|mailto):/.test(link.href) && link.origin !== location.origin
    if (event.defaultPrevented || event.button > 1 || !leadsOut) return
    event.preventDefault()
    openOutside(link.href)
  }
  addEventListener('click', onClick)
  addEventListener('auxclick', onClick)
  window.open = (url) => {
    if (url) openOutside(String(url))
    return null
  }
  document.currentScript?.remove()
}

/**
 * Runs in every guest page before its own scripts. Its source text is sent there, so it may use nothing outside
 * of itself.
 */
export function tellHost(): void {
  const SETTLED_MS = 1_000
  let lastHeight = 0
  let lastRoom = 0
  /** Frames out of sight know no height until they are seen. */
  function measure(): void {
    const root = document.documentElement
    const isTooLong = root.scrollHeight > innerHeight + 1
    const height = Math.ceil(isTooLong ? Math.max(root.scrollHeight, root.offsetHeight) : root.offsetHeight)
    // A page that wants a bit more than the whole frame would make it grow for ever.
    const onlyFollows = height - lastHeight === innerHeight - lastRoom
    if (height > 0 && height !== lastHeight && !onlyFollows)
      parent.postMessage({ guest: 'height', value: height }, '*')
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

  // The page can't go elsewhere, but a link that wants a new window is heard of.
  const onClick = (event: Event) => {
    const path = event.composedPath()
    const link = path.find((node) => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement)
    if (link?.href && link.origin !== location.origin) link.target = '_blank'
  }
  addEventListener('click', onClick, true)
  document.currentScript?.remove()
}

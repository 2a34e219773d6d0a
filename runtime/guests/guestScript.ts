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

/**
 * The same for what games and lists remember their things in: the browser refuses it to pages without an origin, and their
 * scripts would end there. It lasts as long as the page.
 */
export function lendStorage(): void {
  function create(): Storage {
    const items = new Map<string | symbol, string>()
    const methods = {
      getItem: (key: unknown) => items.get(String(key)) ?? null,
      setItem: (key: unknown, value: unknown) => void items.set(String(key), String(value)),
      removeItem: (key: unknown) => void items.delete(String(key)),
      clear: () => items.clear(),
      key: (index: number) => [...items.keys()][index] ?? null,
    }
    return new Proxy(methods as unknown as Storage, {
      get: (_, name) => (name === 'length' ? items.size : (Reflect.get(methods, name) ?? items.get(name))),
      set: (_, name, value) => Boolean(items.set(name, String(value))),
      has: (_, name) => name in methods || items.has(name),
      deleteProperty: (_, name) => items.delete(name) || true,
      ownKeys: () => [...items.keys()],
      getOwnPropertyDescriptor: (_, name) =>
        items.has(name)
          ? { value: items.get(name), writable: true, enumerable: true, configurable: true }
          : undefined,
    })
  }
  for (const name of ['localStorage', 'sessionStorage'])
    Object.defineProperty(window, name, { value: create(), configurable: true, enumerable: true })
}

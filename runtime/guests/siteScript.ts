/**
 * What runs in foreign sites that one of our pages shows. The functions are sent there as their source text, so each
 * may use nothing outside of itself.
 */

/** What `accompanySite` tells. The site can make up none of it but `title`. */
export type SiteMessage =
  | { title: string }
  | { link: string }
  | { leaving: NavigationType }
  | { key: { key: string; control: boolean; meta: boolean; shift: boolean; alt: boolean } }

/** Runs among the site's own scripts, which see nothing of it but its effects. */
export function adaptSite(): void {
  // In a frame only such cookies are kept.
  const cookie = Object.getOwnPropertyDescriptor(Document.prototype, 'cookie')!
  Object.defineProperty(Document.prototype, 'cookie', {
    ...cookie,
    set(this: Document, text: string) {
      const [pair, ...rest] = String(text).split(';')
      const kept = rest.filter((part) => !/^\s*(samesite|secure|partitioned)\b/i.test(part))
      cookie.set!.call(this, [pair, ...kept, 'Secure', 'SameSite=None', 'Partitioned'].join(';'))
    },
  })

  // A window without a wish for its size is a link to elsewhere, and nobody talks with it.
  const open = window.open
  /** The browser would put it into a corner of the screen. */
  const centre = (features: string) => {
    const [, width, height] = /^(?!.*\bleft=).*\bwidth=(\d+).*\bheight=(\d+)/.exec(features) ?? []
    if (!width || !height) return features
    const left = Math.round(screenX + (outerWidth - Number(width)) / 2)
    const top = Math.round(screenY + (outerHeight - Number(height)) / 2)
    return `${features},left=${left},top=${top}`
  }
  window.open = function (url = '', target = '_blank', features = '') {
    const address = String(url) && URL.parse(String(url), document.baseURI)?.href
    const isLink = address && /^https?:/.test(address) && !/\b(width|height|popup)\b/.test(String(features))
    if (!isLink || ['_self', '_top', '_parent'].includes(String(target).toLowerCase()))
      return open.call(window, url, target, centre(String(features)))
    window.dispatchEvent(new CustomEvent('host:open', { detail: address }))
    return null
  }
}

declare const tellHost: (message: string) => void

/** Runs in a world of its own: its scripts see the page, and the page doesn't see them. */
export function accompanySite(heldKeys: readonly string[]): void {
  const say = (message: SiteMessage) => tellHost(JSON.stringify(message))
  const isOutermost = window !== window.top && window.parent === window.top

  const follow = (link: string) => {
    if (navigator.userActivation.isActive) say({ link })
  }
  addEventListener('host:open', (event) => follow(String((event as CustomEvent<unknown>).detail)))
  const onClick = (event: MouseEvent) => {
    const path = event.composedPath()
    const link = path.find((node) => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement)
    if (event.defaultPrevented || event.button > 1 || !link?.href || link.hasAttribute('download')) return
    const target = link.target || document.querySelector('base')?.target || '_self'
    const isPressedAside = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    if (['_self', '_parent', '_top'].includes(target.toLowerCase()) && !isPressedAside) return
    const isFrame = [...document.querySelectorAll('iframe')].some(({ name }) => name === target)
    if (isFrame && !isPressedAside) return
    event.preventDefault()
    follow(link.href)
  }
  addEventListener('click', onClick)
  addEventListener('auxclick', onClick)

  navigation.addEventListener('navigate', (event) => {
    // The browser would ask the person whether another program may open it.
    if (!/^(https?|about|blob|data|javascript):/.test(event.destination.url) && event.cancelable)
      event.preventDefault()
    else if (isOutermost) say({ leaving: event.navigationType })
  })

  const onKey = (event: KeyboardEvent) => {
    const isTyping = event.getModifierState('AltGraph')
    // Keyboards of other scripts have the keys where the Latin ones have them.
    const [letter] = (event.key?.length === 1 && event.key > '~' && /(?<=^Key)[A-Z]$/.exec(event.code)) || []
    const key = (letter ?? event.key)?.toLowerCase()
    const isHeld = (event.ctrlKey || event.metaKey) && !isTyping && heldKeys.includes(key)
    if (!event.isTrusted || (!isHeld && key !== 'escape' && key !== 'enter')) return
    if (isHeld) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    const { ctrlKey: control, metaKey: meta, shiftKey: shift, altKey: alt } = event
    say({ key: { key, control, meta, shift, alt } })
  }
  addEventListener('keydown', onKey, true)

  if (!isOutermost) return
  let title = ''
  const tellTitle = () => {
    if (document.title === title) return
    title = document.title
    say({ title })
  }
  addEventListener('DOMContentLoaded', () => {
    tellTitle()
    const what = { childList: true, subtree: true, characterData: true }
    new MutationObserver(tellTitle).observe(document.head, what)
  })
}

export interface FoundText {
  count: number
  /** Which of them is shown, from 1 on; 0: none. */
  current: number
}

/** Marks a text in the page and goes to the next place of it; an empty text takes the marks away. */
export function findInSite(text: string, step: 1 | -1): FoundText {
  const MOST = 2_000
  const names = { all: 'host-found', current: 'host-found-current' }
  const memory = globalThis as { hostFound?: { text: string; place: number }; hostStyle?: CSSStyleSheet }

  /** Matches may go over several nodes, but not from one paragraph into the next. */
  function search(): Range[] {
    const escaped = text.trim().replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
    if (!escaped || !document.body) return []
    const nodes: { node: Text; start: number }[] = []
    const blocks = new Map<Element, Element>()
    const blockOf = (element: Element): Element => {
      let block = blocks.get(element)
      if (!block) {
        const isInline = /^(inline|contents)/.test(getComputedStyle(element).display)
        block = isInline && element.parentElement ? blockOf(element.parentElement) : element
        blocks.set(element, block)
      }
      return block
    }
    let whole = ''
    let last: Element | null = null
    const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
    while (walker.nextNode()) {
      const node = walker.currentNode as Text
      const parent = node.parentElement
      if (!parent?.checkVisibility({ visibilityProperty: true })) continue
      const block = blockOf(parent)
      if (block !== last) whole += '\u0000'
      last = block
      nodes.push({ node, start: whole.length })
      whole += node.data
    }
    const found: Range[] = []
    let at = 0
    const place = (offset: number): [Text, number] => {
      while (at + 1 < nodes.length && nodes[at + 1]!.start < offset) at += 1
      return [nodes[at]!.node, offset - nodes[at]!.start]
    }
    for (const match of whole.matchAll(new RegExp(escaped.replace(/\s+/g, '\\s+'), 'giu'))) {
      const range = new Range()
      range.setStart(...place(match.index + 1))
      range.setStart(range.startContainer, range.startOffset - 1)
      range.setEnd(...place(match.index + match[0].length))
      found.push(range)
      if (found.length === MOST) break
    }
    return found
  }

  const ranges = search()
  const isNew = memory.hostFound?.text !== text
  const place = isNew || !memory.hostFound ? 0 : memory.hostFound.place + step
  const index = ranges.length ? (place + ranges.length) % ranges.length : -1
  memory.hostFound = { text, place: Math.max(index, 0) }
  CSS.highlights.delete(names.all)
  CSS.highlights.delete(names.current)
  const current = ranges[index]
  if (!current) return { count: 0, current: 0 }

  const all = new Highlight()
  for (const range of ranges) all.add(range)
  CSS.highlights.set(names.all, all)
  const shown = new Highlight(current)
  shown.priority = 1
  CSS.highlights.set(names.current, shown)
  if (!memory.hostStyle || !document.adoptedStyleSheets.includes(memory.hostStyle)) {
    const sheet = (memory.hostStyle = new CSSStyleSheet())
    sheet.replaceSync(
      `::highlight(${names.all}) { background: #ffe58f; color: #000 }
      ::highlight(${names.current}) { background: #ff9632; color: #000 }`,
    )
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet]
  }
  current.startContainer.parentElement?.scrollIntoView({ block: 'center', inline: 'nearest' })
  return { count: ranges.length, current: index + 1 }
}

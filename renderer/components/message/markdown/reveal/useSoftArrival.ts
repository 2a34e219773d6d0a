import { type RefObject, useEffect, useLayoutEffect, useState } from 'react'

/** For so many drawings a text is new; `markdown.css` says how it looks meanwhile. */
const STEPS = 2
/** Usually the next drawing comes first. */
const LONGEST_STEP_MS = 80

/**
 * Lets text appear softly that comes while it is shown. It is marked instead of faded: each fading element would be a layer
 * of its own, for which the browser puts the whole page together anew.
 */
export function useSoftArrival(
  container: RefObject<HTMLElement | null>,
  content: unknown,
  isActive: boolean,
): void {
  const [arrival] = useState(() => new SoftArrival())
  useLayoutEffect(() => {
    if (isActive) arrival.look(container.current!)
  }, [arrival, container, content, isActive])
  useEffect(() => arrival.end, [arrival])
}

class SoftArrival {
  /** Where the text ended when it was last looked at. */
  private seen: { text: Text; length: number } | undefined
  /** What came with each of the last drawings, the newest last. */
  private fresh: (StaticRange | undefined)[] = []
  private timer = 0

  look(container: HTMLElement): void {
    const { seen } = this
    const last = findLastText(container)
    this.seen = last && { text: last, length: last.length }
    // What was written anew from its beginning has been seen already.
    const isGrown = last && seen?.text.isConnected && (seen.text !== last || seen.length < last.length)
    this.step(
      isGrown
        ? new StaticRange({
            startContainer: seen.text,
            startOffset: Math.min(seen.length, seen.text.length),
            endContainer: last,
            endOffset: last.length,
          })
        : undefined,
    )
  }

  end = (): void => {
    clearTimeout(this.timer)
    while (this.fresh.length > 0) this.settleOldest()
  }

  private step(range?: StaticRange): void {
    clearTimeout(this.timer)
    this.fresh.push(range)
    if (range) marks().add(range)
    if (this.fresh.length > STEPS) this.settleOldest()
    if (this.fresh.some(Boolean)) this.timer = window.setTimeout(() => this.step(), LONGEST_STEP_MS)
  }

  private settleOldest(): void {
    const range = this.fresh.shift()
    if (range) marks().delete(range)
  }
}

/** Shared by all texts of the page. */
function marks(): Highlight {
  const known = CSS.highlights.get('arriving')
  if (known) return known
  const created = new Highlight()
  CSS.highlights.set('arriving', created)
  return created
}

function findLastText(container: HTMLElement): Text | undefined {
  let node: Node = container
  while (node.lastChild) node = node.lastChild
  return node instanceof Text ? node : undefined
}

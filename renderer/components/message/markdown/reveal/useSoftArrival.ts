import { type RefObject, useEffect, useLayoutEffect, useState } from 'react'

/** So many steps a text takes until it stands there wholly; `markdown.css` says how it looks at each. */
const STEPS = 3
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
  /** What came with each of the last steps, the newest first. */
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
    this.fresh.forEach((range, age) => range && marksOf(age).delete(range))
    this.fresh = []
  }

  private step(range?: StaticRange): void {
    const fresh = [range, ...this.fresh].slice(0, STEPS)
    this.end()
    this.fresh = fresh
    fresh.forEach((each, age) => each && marksOf(age).add(each))
    if (fresh.some(Boolean)) this.timer = window.setTimeout(() => this.step(), LONGEST_STEP_MS)
  }
}

/** Shared by all texts of the page. */
function marksOf(age: number): Highlight {
  const name = `arriving-${age}`
  const marks = CSS.highlights.get(name) ?? new Highlight()
  if (!CSS.highlights.has(name)) CSS.highlights.set(name, marks)
  return marks
}

function findLastText(container: HTMLElement): Text | undefined {
  let node: Node = container
  while (node.lastChild) node = node.lastChild
  return node instanceof Text ? node : undefined
}

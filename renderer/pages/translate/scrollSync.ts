interface Flag {
  current: boolean
}

/** Brings the other pane to the same part of its text. */
export function handleScrollSync(source: HTMLElement, target: HTMLElement, isProgrammatic: Flag): void {
  if (isProgrammatic.current) return // The echo of our own scrolling.
  isProgrammatic.current = true
  const rangeOf = ({ scrollHeight, clientHeight }: HTMLElement) => scrollHeight - clientHeight
  target.scrollTop = (source.scrollTop / (rangeOf(source) || 1)) * (rangeOf(target) || 1)
  requestAnimationFrame(() => (isProgrammatic.current = false))
}

type ElementRef = Readonly<{ current: HTMLElement | null }>

export const createInputScrollHandler =
  (source: ElementRef, target: ElementRef, isProgrammatic: Flag, isEnabled: boolean) => () => {
    if (!isEnabled || !source.current || !target.current || isProgrammatic.current) return
    handleScrollSync(source.current, target.current, isProgrammatic)
  }

import { type RefObject, useEffect, useState } from 'react'

import { selectedEnds } from './selection'

const NO_LINES: readonly number[] = []

/** The lines where a selection begins and ends: they have to stay in the page, or the selection would go with them. */
export function useSelectedLines(viewer: RefObject<HTMLElement | null>): readonly number[] {
  const [lines, setLines] = useState(NO_LINES)
  useEffect(() => {
    const watch = () => {
      const next = viewer.current ? selectedEnds(viewer.current) : NO_LINES
      setLines((current) => (current.join() === next.join() ? current : next))
    }
    document.addEventListener('selectionchange', watch)
    return () => document.removeEventListener('selectionchange', watch)
  }, [viewer])
  return lines
}

import { type RefObject, useEffect, useState } from 'react'

import type { NoteEditor } from '../NoteEditor'
import { findHeadings } from './OutlineIds'
import type { OutlineItem } from './types'

const PAUSE_MS = 100
/** A heading counts as reached when it is this near below the top, or a little above. */
const ABOVE = -50

/** The headings of the note, and where the reader is among them. */
export function useOutline(
  editor: NoteEditor,
  container: RefObject<HTMLElement | null>,
  isNeeded: boolean,
): readonly OutlineItem[] {
  const [items, setItems] = useState<readonly OutlineItem[]>([])
  useEffect(() => {
    if (!isNeeded) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let last: readonly OutlineItem[] = []
    const read = () => {
      timer = undefined
      if (!container.current || editor.tiptap.isDestroyed) return
      const next = readOutline(editor, container.current)
      if (isSame(last, next)) return
      last = next
      setItems(next)
    }
    const follow = () => (timer ??= setTimeout(read, PAUSE_MS))
    const wait = () => {
      clearTimeout(timer)
      timer = setTimeout(read, PAUSE_MS)
    }
    const frame = container.current
    frame?.addEventListener('scroll', follow, { passive: true })
    const unsubscribe = editor.subscribe(wait)
    read()
    return () => {
      clearTimeout(timer)
      unsubscribe()
      frame?.removeEventListener('scroll', follow)
    }
  }, [editor, container, isNeeded])
  return items
}

const isSame = (a: readonly OutlineItem[], b: readonly OutlineItem[]): boolean =>
  a.length === b.length &&
  a.every((item, index) => {
    const other = b[index]!
    return (
      item.id === other.id &&
      item.textContent === other.textContent &&
      item.level === other.level &&
      item.isActive === other.isActive &&
      item.isScrolledOver === other.isScrolledOver
    )
  })

function readOutline({ tiptap }: NoteEditor, container: HTMLElement): OutlineItem[] {
  const { top } = container.getBoundingClientRect()
  const headings = findHeadings(tiptap.state.doc).map((heading) => {
    const element = tiptap.view.nodeDOM(heading.pos) as HTMLElement
    return { ...heading, id: element.dataset.tocId!, delta: element.getBoundingClientRect().top - top }
  })
  const near = headings.filter(({ delta }) => delta >= ABOVE).toSorted((a, b) => a.delta - b.delta)
  const active = near[0] ?? headings.findLast(({ delta }) => delta < 0) ?? headings[0]
  return headings.map(({ delta, ...heading }) => ({
    ...heading,
    isActive: heading.id === active?.id,
    isScrolledOver: delta < 0,
  }))
}

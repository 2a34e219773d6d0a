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
    const read = () => {
      timer = undefined
      if (container.current && !editor.tiptap.isDestroyed) setItems(readOutline(editor, container.current))
    }
    const plan = () => (timer ??= setTimeout(read, PAUSE_MS))
    const frame = container.current
    frame?.addEventListener('scroll', plan, { passive: true })
    const unsubscribe = editor.subscribe(plan)
    read()
    return () => {
      clearTimeout(timer)
      unsubscribe()
      frame?.removeEventListener('scroll', plan)
    }
  }, [editor, container, isNeeded])
  return items
}

function readOutline({ tiptap }: NoteEditor, container: HTMLElement): OutlineItem[] {
  const { top } = container.getBoundingClientRect()
  const headings = findHeadings(tiptap.state.doc).map((heading) => {
    const element = tiptap.view.nodeDOM(heading.pos)
    const delta = element instanceof HTMLElement ? element.getBoundingClientRect().top - top : 0
    return { ...heading, delta }
  })
  const near = headings.filter(({ delta }) => delta >= ABOVE).toSorted((a, b) => a.delta - b.delta)
  const active = near[0] ?? headings.findLast(({ delta }) => delta < 0) ?? headings[0]
  return headings.map(({ delta, ...heading }) => ({
    ...heading,
    isActive: heading.id === active?.id,
    isScrolledOver: delta < 0,
  }))
}

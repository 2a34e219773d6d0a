import { delay } from '@shared/utils/delay'
import { type PointerEvent, type RefObject, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '../../kit'
import { measureBlocks } from '../blocks/measureBlocks'
import { scrollToBlock } from '../blocks/scrollToBlock'
import type { NoteEditor } from '../NoteEditor'
import type { OutlineItem } from './types'

const [MIN_RAIL, MAX_RAIL, DEFAULT_RAIL] = [10, 50, 30]
const DEEPEST = 3
const AFTER_FOCUS_MS = 50

interface ToCProps {
  items?: readonly OutlineItem[]
  editor: NoteEditor
  scrollContainerRef: RefObject<HTMLElement | null>
}

/** The headings: a rail of short lines at the side, which unfolds to a list. */
export function ToC({ items = [], editor, scrollContainerRef }: ToCProps) {
  const { t } = useTranslation()
  const shown = items.filter(({ level }) => level <= DEEPEST)
  const capacity = useRailCapacity(scrollContainerRef, shown.length)
  if (shown.length === 0) return null
  const rail =
    shown.length <= capacity
      ? shown
      : Array.from({ length: capacity }, (_, index) => shown[Math.floor((index * shown.length) / capacity)]!)
  const go = (item: OutlineItem) => void scrollToHeading(editor, scrollContainerRef.current, item)
  return (
    <nav className="ToCDock" aria-label={t('richEditor.outline')} onPointerEnter={showPlace}>
      <div className="toc-rail" data-item-count={rail.length} aria-hidden>
        {rail.map((item) => (
          <button
            key={item.id}
            type="button"
            tabIndex={-1}
            title={item.textContent}
            className={cn(
              `toc-rail-button level-${item.level}`,
              item.isActive && 'active',
              item.isScrolledOver && 'scrolled-over',
            )}
            onClick={() => go(item)}
          />
        ))}
      </div>
      <div className="toc-panel">
        <div className="TableOfContentsWrapper">
          <div className="table-of-contents">
            {shown.map((item) => (
              <ToCItem key={item.id} item={item} onItemClick={go} />
            ))}
          </div>
        </div>
      </div>
    </nav>
  )
}

/** A long list unfolds where the reader is. */
function showPlace({ currentTarget }: PointerEvent<HTMLElement>): void {
  const panel = currentTarget.querySelector<HTMLElement>('.toc-panel')!
  const item = panel.querySelector<HTMLElement>('.is-active')
  if (item) panel.scrollTop = item.offsetTop - panel.clientHeight / 2
}

function ToCItem({ item, onItemClick }: { item: OutlineItem; onItemClick: (item: OutlineItem) => void }) {
  return (
    <div
      data-ui="ui.to-c-item"
      className={cn('toc-item', item.isActive && 'is-active', item.isScrolledOver && 'is-scrolled-over')}
      style={{ ['--level' as string]: item.level }}
    >
      {/* The browser would show the address of a link. */}
      <button type="button" data-item-index={item.itemIndex} onClick={() => onItemClick(item)}>
        {item.textContent}
      </button>
    </div>
  )
}

function useRailCapacity(container: RefObject<HTMLElement | null>, count: number): number {
  const [capacity, setCapacity] = useState(DEFAULT_RAIL)
  useEffect(() => {
    const element = container.current
    if (!element) return
    const measure = () => {
      const room = Math.floor((element.clientHeight - 40) / 8)
      setCapacity(Math.min(MAX_RAIL, Math.max(MIN_RAIL, room)))
    }
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [container, count])
  return capacity
}

async function scrollToHeading(
  { tiptap }: NoteEditor,
  container: HTMLElement | null,
  { id }: OutlineItem,
): Promise<void> {
  const heading = tiptap.view.dom.querySelector<HTMLElement>(`[data-toc-id="${id}"]`)
  if (!heading || !container) return
  tiptap.commands.setTextSelection(tiptap.view.posAtDOM(heading, 0))
  // Not its element: the browser would put the cursor at the beginning of the note.
  tiptap.view.focus()
  await measureBlocks(container)
  // The editor brings its cursor into view first, which would end the way there.
  await delay(AFTER_FOCUS_MS)
  scrollToBlock(heading, container)
}

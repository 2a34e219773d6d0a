import { ListTreeIcon } from 'lucide-react'
import { type RefObject, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, Popover, PopoverContent, PopoverTrigger } from '@renderer/components/kit'

import { useMessageListReader } from '../context'
import { readText } from '../readText'
import type { ListViewport } from '../scroll/ListViewport'

interface MessageOutlineProps {
  viewport: ListViewport
  scroller: RefObject<HTMLElement | null>
}

interface Heading {
  element: HTMLElement
  text: string
  depth: number
}

const NONE: readonly Heading[] = []
const HEADINGS = 'h1, h2, h3, h4, h5, h6'

/** The headings of the answer that is being read, beside it or, where there is no room, behind a button. */
export function MessageOutline({ viewport, scroller }: MessageOutlineProps) {
  const { t } = useTranslation()
  const readState = useMessageListReader()
  const [headings, setHeadings] = useState(NONE)
  useEffect(() => {
    const view = scroller.current!
    let frame = 0
    const look = () => {
      frame ||= requestAnimationFrame(() => {
        frame = 0
        const answers = new Set(
          readState()
            .messages.filter(({ role }) => role === 'assistant')
            .map(({ id }) => id),
        )
        const next = readHeadings(findCentralMessage(view, answers))
        setHeadings((known) => (isSame(known, next) ? known : next))
      })
    }
    look()
    const stop = viewport.onMoved(look)
    // An answer on its way grows.
    const observer = new ResizeObserver(look)
    for (const child of view.children) observer.observe(child)
    return () => {
      cancelAnimationFrame(frame)
      observer.disconnect()
      stop()
    }
  }, [viewport, scroller, readState])

  if (headings.length < 2) return null
  const label = t('chat.message.outline')
  const list = (
    <ol>
      {headings.map(({ element, text, depth }, index) => (
        <li key={index}>
          <button
            type="button"
            title={text}
            className="w-full truncate rounded-sm px-2 py-0.5 text-left text-muted-foreground hover:text-foreground"
            style={{ paddingLeft: `${depth * 10 + 8}px` }}
            onClick={() => viewport.scrollToElement(element, 'start')}
          >
            {text}
          </button>
        </li>
      ))}
    </ol>
  )
  return (
    <nav
      ref={viewport.passWheelOn}
      data-ui="chat.message-outline"
      aria-label={label}
      className="@container pointer-events-none absolute inset-x-0 top-2 z-10 text-xs"
    >
      <div
        className={cn(
          'pointer-events-auto absolute right-10 hidden max-h-[50vh] w-40 overflow-y-auto border-l',
          '@min-[1150px]:block',
        )}
      >
        {list}
      </div>
      <Popover>
        <PopoverTrigger asChild>
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label={label}
            title={label}
            className="pointer-events-auto absolute right-4 bg-background @min-[1150px]:hidden"
          >
            <ListTreeIcon aria-hidden />
          </Button>
        </PopoverTrigger>
        <PopoverContent
          align="end"
          className="max-h-[min(50vh,var(--radix-popover-content-available-height))] w-64 overflow-y-auto p-2 text-xs"
        >
          {list}
        </PopoverContent>
      </Popover>
    </nav>
  )
}

const isSame = (a: readonly Heading[], b: readonly Heading[]): boolean =>
  a.length === b.length &&
  a.every(({ element, text }, at) => element === b[at]!.element && text === b[at]!.text)

/** The one of these that spans the middle of the view, or is nearest to it. */
function findCentralMessage(view: HTMLElement, ids: ReadonlySet<string>): HTMLElement | undefined {
  const { top, bottom } = view.getBoundingClientRect()
  const centre = (top + bottom) / 2
  let best: { message: HTMLElement; distance: number } | undefined
  for (const message of view.querySelectorAll<HTMLElement>('[data-message-id]')) {
    if (!ids.has(message.dataset['messageId']!)) continue
    const box = message.getBoundingClientRect()
    if (box.bottom <= top || box.top >= bottom) continue
    const distance = Math.max(box.top - centre, centre - box.bottom, 0)
    if (!best || distance < best.distance) best = { message, distance }
  }
  return best?.message
}

function readHeadings(message: HTMLElement | undefined): readonly Heading[] {
  const found = [...(message?.querySelectorAll<HTMLElement>(HEADINGS) ?? [])].flatMap((element) => {
    const text = readText(element).trim()
    return text ? { element, text, depth: Number(element.tagName[1]) } : []
  })
  const top = Math.min(...found.map(({ depth }) => depth))
  return found.map((heading) => ({ ...heading, depth: heading.depth - top }))
}

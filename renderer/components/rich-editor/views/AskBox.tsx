import type { ReactNode } from 'react'

import { Popover, PopoverAnchor, PopoverContent } from '../../kit'
import type { Anchor } from './anchor'

interface AskBoxProps {
  position: Anchor | undefined
  label: string
  children: ReactNode
  /** By Escape, or by a press elsewhere. */
  onEscape: () => void
  onLeave: () => void
}

/** A small question beside what it is about. */
export function AskBox({ position, label, children, onEscape, onLeave }: AskBoxProps) {
  const { x, y, top } = position ?? { x: innerWidth / 2, y: innerHeight / 2, top: innerHeight / 2 }
  const getBoundingClientRect = () => new DOMRect(x, top, 0, y - top)
  return (
    <Popover open>
      <PopoverAnchor virtualRef={{ current: { getBoundingClientRect } }} />
      <PopoverContent
        aria-label={label}
        className="w-96 max-w-[90vw] p-2"
        onEscapeKeyDown={(event) => {
          event.preventDefault()
          onEscape()
        }}
        onInteractOutside={onLeave}
      >
        {children}
      </PopoverContent>
    </Popover>
  )
}

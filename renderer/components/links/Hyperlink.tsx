import { type ReactNode, useState } from 'react'

import { HoverCard, HoverCardContent, HoverCardTrigger } from '@renderer/components/kit'

import { OgCard } from './OgCard'

/** Long enough that a pointer on its way elsewhere asks nobody. */
const HYPERLINK_CARD_OPEN_DELAY = 500
const HYPERLINK_CARD_CLOSE_DELAY = 100

/** A link with a card of the page that it leads to. */
export function Hyperlink({ href, children }: { href?: string; children: ReactNode }) {
  const [isOpen, setIsOpen] = useState(false)
  if (!href) return children
  return (
    <HoverCard
      open={isOpen}
      onOpenChange={setIsOpen}
      openDelay={HYPERLINK_CARD_OPEN_DELAY}
      closeDelay={HYPERLINK_CARD_CLOSE_DELAY}
    >
      <HoverCardTrigger asChild>
        <span>{children}</span>
      </HoverCardTrigger>
      <HoverCardContent className="p-0" onClick={(event) => event.stopPropagation()}>
        <OgCard link={href} show={isOpen} />
      </HoverCardContent>
    </HoverCard>
  )
}

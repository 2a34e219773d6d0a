import { ChevronRightIcon } from 'lucide-react'
import { type ReactNode, useId } from 'react'

import { cn, mergeUiProps } from '@renderer/components/kit'

import { useMessageDisclosureState } from './useMessageDisclosureState'
import { useScrollAnchor } from './useScrollAnchor'

interface DisclosureProps {
  /** Under which the message remembers it; absent: it is closed again when it comes back into view. */
  id?: string
  isOpenAtFirst?: boolean
  /** The line that opens it; without one the content just stands there. */
  summary: ReactNode
  /** Beside the line. */
  aside?: ReactNode
  /** At its end until it is opened: what nobody should have to open it for, and whoever reads it wants to know more. */
  closedAside?: ReactNode
  /** Not drawn while it is closed. */
  children: ReactNode
  contentClassName?: string
  'data-ui'?: string
}

/** A line of a message that opens what belongs to it. */
export function Disclosure({
  id,
  isOpenAtFirst,
  summary,
  aside,
  closedAside,
  children,
  contentClassName,
  ...rest
}: DisclosureProps) {
  const [isOpen, setOpen] = useMessageDisclosureState(id, isOpenAtFirst)
  const { anchorRef, withScrollAnchor } = useScrollAnchor()
  const contentId = useId()
  const isShown = isOpen || !summary
  return (
    <div ref={anchorRef} className="flex min-w-0 flex-col" {...mergeUiProps(rest, 'chat.disclosure')}>
      {summary && (
        <div className="flex min-h-6 min-w-0 items-center gap-3">
          <button
            type="button"
            aria-expanded={isOpen}
            aria-controls={isOpen ? contentId : undefined}
            className="group flex min-w-0 items-center gap-1 rounded-sm text-left text-sm text-muted-foreground hover:text-foreground"
            onClick={() => withScrollAnchor(() => setOpen(!isOpen), { enterReadingMode: !isOpen })}
          >
            {summary}
            <ChevronRightIcon
              size={14}
              aria-hidden
              className="shrink-0 opacity-70 transition-transform group-aria-expanded:rotate-90"
            />
            {!isOpen && closedAside && <span className="ml-2 flex empty:hidden">{closedAside}</span>}
          </button>
          {aside}
        </div>
      )}
      {isShown && (
        <div
          id={contentId}
          className={cn('min-w-0 transition-opacity duration-150 starting:opacity-0', contentClassName)}
        >
          {children}
        </div>
      )}
    </div>
  )
}

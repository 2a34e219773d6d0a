import { ChevronRightIcon } from 'lucide-react'
import { type ComponentProps, createContext, type ReactNode, use, useDeferredValue, useId } from 'react'

import { cn } from '@renderer/components/kit'

import { useMessageDisclosureState } from '../../parts/disclosure/useMessageDisclosureState'
import { useScrollAnchor } from '../../parts/disclosure/useScrollAnchor'
import { ToolStreamingContext } from './streaming'

interface ToolDisclosureProps {
  /** Under which its message remembers whether it is open. */
  id: string
  /** Names the call in a `ToolTrigger`, which is what can be pressed. */
  label: ReactNode
  /** At the end of the line, such as how the call is doing. */
  trailing?: ReactNode
  /** Opened below the line; without it, and without details elsewhere, nothing can be pressed. */
  children?: ReactNode
  /** Shows the call in another place instead. */
  onOpenDetails?: () => void
  /** Until somebody opens or closes it. */
  isOpenAtFirst?: boolean
  isStreaming?: boolean
}

/** A call: one quiet line that opens. What is in it is drawn only while it is open. */
export function ToolDisclosure({
  id,
  label,
  trailing,
  children,
  onOpenDetails,
  isOpenAtFirst = false,
  isStreaming = false,
}: ToolDisclosureProps) {
  const [isOpen, setOpen] = useMessageDisclosureState(id, isOpenAtFirst)
  const { anchorRef, withScrollAnchor } = useScrollAnchor()
  const bodyId = useId()
  const hasBody = children !== undefined && children !== null && !onOpenDetails
  const isShown = hasBody && isOpen
  // The line answers at once, also when what it opens takes a moment to draw.
  const isBodyDrawn = useDeferredValue(isShown)
  const canBePressed = hasBody || onOpenDetails !== undefined
  const toggle = () => withScrollAnchor(() => setOpen(!isOpen), { enterReadingMode: !isOpen })
  const trigger = {
    'aria-expanded': hasBody ? isOpen : undefined,
    'aria-controls': isShown ? bodyId : undefined,
    onClick: onOpenDetails ?? toggle,
  }
  return (
    <ToolStreamingContext value={isStreaming}>
      <div ref={anchorRef} data-ui="chat.tool-disclosure" className="flex min-w-0 flex-col">
        <div
          className={cn(
            'group relative flex min-h-6 min-w-0 items-center gap-2.5 text-sm text-muted-foreground',
            canBePressed && 'hover:text-foreground',
          )}
        >
          <TriggerContext value={canBePressed ? trigger : undefined}>{label}</TriggerContext>
          {trailing}
          {canBePressed && (
            <ChevronRightIcon
              size={14}
              aria-hidden
              className={cn(
                'shrink-0 opacity-0 transition-[rotate,opacity] group-focus-within:opacity-60 group-hover:opacity-60',
                isShown && 'rotate-90 opacity-60',
              )}
            />
          )}
        </div>
        {isShown && isBodyDrawn && (
          <div
            id={bodyId}
            className="mt-1 mb-2 ml-6.5 max-h-96 min-w-0 overflow-y-auto text-sm transition-opacity duration-150 starting:opacity-0"
          >
            {children}
          </div>
        )}
      </div>
    </ToolStreamingContext>
  )
}

const TriggerContext = createContext<ComponentProps<'button'> | undefined>(undefined)

interface ToolTriggerProps {
  /** Of what tells this call from others of its kind. */
  detailsId: string
  className?: string
  children: ReactNode
}

/** What a call is called. Where the line opens, all of it can be pressed, but for what has `ABOVE_TRIGGER`. */
export function ToolTrigger({ detailsId, className, children }: ToolTriggerProps) {
  const trigger = use(TriggerContext)
  return trigger ? (
    <button
      type="button"
      aria-describedby={detailsId}
      {...trigger}
      className={cn('text-left after:absolute after:inset-0', className)}
    >
      {children}
    </button>
  ) : (
    <span className={className}>{children}</span>
  )
}

export const ABOVE_TRIGGER = 'relative z-1'

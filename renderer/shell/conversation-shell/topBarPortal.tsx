import { createContext, type ReactNode, use, useState } from 'react'
import { createPortal } from 'react-dom'

import { cn } from '@renderer/components/kit'

interface TopBarTarget {
  target: HTMLElement | null
  setTarget: (target: HTMLElement) => void
}

const TopBarContext = createContext<TopBarTarget | null>(null)

/** Lets the composer place its controls, such as the choice of the model, at the top of the conversation. */
export function ConversationTopBarPortalProvider({ children }: { children: ReactNode }) {
  const [target, setTarget] = useState<HTMLElement | null>(null)
  return <TopBarContext value={{ target, setTarget }}>{children}</TopBarContext>
}

/** Where they stand, after its own children. */
export function ConversationTopBarPortalHost({
  children,
  className,
}: {
  children?: ReactNode
  className?: string
}) {
  const bar = use(TopBarContext)
  return (
    <div
      // A hidden tab takes its refs back; followed, an open dialog would lose what is typed in it.
      ref={(element) => {
        if (element) bar?.setTarget(element)
      }}
      data-ui="chat.conversation-top-bar-portal"
      className={cn('@container/top-bar flex min-w-0 flex-1 items-center gap-1', className)}
    >
      {children}
    </div>
  )
}

/** Draws in place where there is no such bar. */
export function ConversationTopBarPortal({ children }: { children: ReactNode }) {
  const bar = use(TopBarContext)
  if (!bar) return children
  if (!bar.target) return null
  return createPortal(children, bar.target)
}

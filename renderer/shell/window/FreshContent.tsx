import { type ReactNode, useState } from 'react'

import { useIpcOn } from '@renderer/hooks/useIpcOn'

/**
 * For windows that are used again: what is in it begins anew each time the window has been hidden. So the next one who
 * opens it finds nothing old, and what components end when they go, such as answers on their way, ends at once.
 */
export function FreshContent({ children }: { children: ReactNode }) {
  const [round, setRound] = useState(0)
  useIpcOn('window.hidden', () => setRound((current) => current + 1))
  return (
    <div key={round} data-slot="page" className="contents">
      {children}
    </div>
  )
}

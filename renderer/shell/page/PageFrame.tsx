import type { ReactNode } from 'react'

import { cn } from '@renderer/components/kit'

import { useWindowFrame } from '../window/WindowFrame'

interface PageFrameProps {
  /** A column on the window's frame, such as a list of what the page can show. */
  list?: ReactNode
  children: ReactNode
  className?: string
}

/** What every page stands in: its list on the frame, its work on a sheet. */
export function PageFrame({ list, children, className }: PageFrameProps) {
  const { mode } = useWindowFrame()
  const isBesideEdge = mode === 'window' && !list
  return (
    <div data-ui="app.page" className="flex size-full">
      {list}
      <div className={cn('relative min-w-0 flex-1', !isBesideEdge && 'mb-1.5')}>
        <main
          className={cn(
            'relative size-full overflow-hidden border-t bg-background',
            !isBesideEdge && 'border-b border-l',
            className,
          )}
        >
          {children}
        </main>
        {!isBesideEdge && (
          <>
            <Corner className="top-0 *:top-px" />
            <Corner className="bottom-0 *:bottom-px" />
          </>
        )}
      </div>
    </div>
  )
}

/**
 * Rounds the sheet by lying on it. Were the sheet itself cut round, the browser would have to draw all of it twice for
 * each frame in which something scrolls or grows; without a graphics card that takes half of the frame.
 */
const Corner = ({ className }: { className: string }) => (
  <div className={cn('pointer-events-none absolute left-0 z-20 size-2.5 overflow-hidden', className)}>
    <div className="absolute left-px size-5 rounded-[9px] shadow-[0_0_0_1px_var(--border),0_0_0_1px_var(--background),0_0_0_10px_var(--sidebar)]" />
  </div>
)

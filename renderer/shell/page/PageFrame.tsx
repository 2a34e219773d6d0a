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
      <main
        className={cn(
          'relative min-w-0 flex-1 overflow-hidden border-t bg-background',
          !isBesideEdge && 'mb-1.5 rounded-l-xl border-b border-l',
          className,
        )}
      >
        {children}
      </main>
    </div>
  )
}

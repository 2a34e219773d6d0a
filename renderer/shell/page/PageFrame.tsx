import type { ReactNode } from 'react'

import { cn } from '@renderer/components/kit'

interface PageFrameProps {
  /** A column on the window's frame, such as a list of what the page can show. */
  list?: ReactNode
  children: ReactNode
  className?: string
}

/** What every page stands in: its list on the frame, its work on a sheet. */
export function PageFrame({ list, children, className }: PageFrameProps) {
  return (
    <div data-ui="app.page" className="flex size-full">
      {list}
      <main
        className={cn(
          'relative mb-1.5 min-w-0 flex-1 overflow-hidden rounded-l-xl border-y border-l bg-background',
          className,
        )}
      >
        {children}
      </main>
    </div>
  )
}

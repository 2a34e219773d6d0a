import { type ComponentProps, type ReactNode, useRef, useState } from 'react'

import { cn, PageHeader, useResizeDrag } from '@renderer/components/kit'

const DEFAULT_WIDTH = 240
const MIN_WIDTH = 180
const MAX_WIDTH = 420

interface PageListProps extends Omit<ComponentProps<'nav'>, 'title'> {
  title: string
  /** Beside the title. */
  actions: ReactNode
  hidden: boolean
}

/** The list of a page in a column whose width the person chooses. */
export function PageList({ title, actions, hidden, children, ...rest }: PageListProps) {
  const [width, setWidth] = useState(DEFAULT_WIDTH)
  const column = useRef<HTMLElement>(null)
  const { startResizing } = useResizeDrag({
    onMove: ({ clientX }) => {
      const wished = clientX - (column.current?.getBoundingClientRect().left ?? 0)
      setWidth(Math.min(Math.max(wished, MIN_WIDTH), MAX_WIDTH))
    },
  })
  return (
    <nav
      ref={column}
      hidden={hidden}
      aria-label={title}
      className={cn('relative shrink-0 flex-col', !hidden && 'flex')}
      style={{ width: `min(${width}px, 32vw)` }}
      {...rest}
    >
      <PageHeader title={title} className="h-(--navbar-height) gap-0 pr-2.5 pl-4.5" action={actions} />
      {children}
      <div
        data-ui="shell.page-list-resize-handle"
        className="group/handle absolute inset-y-0 -right-1.5 z-10 flex w-3 cursor-col-resize justify-center"
        onMouseDown={startResizing}
      >
        <span className="w-px group-hover/handle:bg-border" />
      </div>
    </nav>
  )
}

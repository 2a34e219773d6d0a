import type { ComponentProps, ReactNode } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

interface PageHeaderProps extends Omit<ComponentProps<'div'>, 'title'> {
  title?: ReactNode
  titleClassName?: string
  /** Content at the right end of the row. */
  action?: ReactNode
  bordered?: boolean
}

/** The title row of a page or a column. */
export function PageHeader({
  title,
  titleClassName,
  action,
  bordered = false,
  className,
  ...rest
}: PageHeaderProps) {
  return (
    <div
      data-slot="page-header"
      className={cn(
        'flex h-8 shrink-0 items-center justify-between gap-2',
        bordered && 'border-b',
        className,
      )}
      {...mergeUiProps(rest, 'ui.page-header part:page-header')}
    >
      <h2
        title={typeof title === 'string' ? title : undefined}
        className={cn('min-w-0 flex-1 truncate text-sm font-semibold', titleClassName)}
      >
        {title}
      </h2>
      {action}
    </div>
  )
}

import { ChevronRightIcon } from 'lucide-react'
import type { ComponentProps } from 'react'

import { cn, mergeUiProps } from '@renderer/components/kit'

export const BreadcrumbList = ({ className, ...rest }: ComponentProps<'ol'>) => (
  <ol
    data-slot="breadcrumb-list"
    className={cn('flex min-w-0 items-center gap-1 text-sm', className)}
    {...mergeUiProps(rest, 'ui.breadcrumb-list part:breadcrumb-list')}
  />
)

export const BreadcrumbItem = ({ className, ...rest }: ComponentProps<'li'>) => (
  <li
    data-slot="breadcrumb-item"
    className={cn('flex min-w-0 items-center', className)}
    {...mergeUiProps(rest, 'ui.breadcrumb-item part:breadcrumb-item')}
  />
)

export const BreadcrumbSeparator = ({ className, children, ...rest }: ComponentProps<'li'>) => (
  <li
    role="presentation"
    aria-hidden
    data-slot="breadcrumb-separator"
    className={cn('shrink-0 text-icon', className)}
    {...mergeUiProps(rest, 'ui.breadcrumb-separator part:breadcrumb-separator')}
  >
    {children ?? <ChevronRightIcon size={14} />}
  </li>
)

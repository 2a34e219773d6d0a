import { ChevronLeftIcon, ChevronRightIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import type { ComponentProps } from 'react'

import { type ButtonSize, buttonVariants } from '../button/Button'
import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

export function Pagination({ className, ...rest }: ComponentProps<'nav'>) {
  return (
    <nav
      role="navigation"
      aria-label="pagination"
      data-slot="pagination"
      className={cn('mx-auto flex w-full justify-center', className)}
      {...mergeUiProps(rest, 'ui.pagination part:pagination')}
    />
  )
}

export function PaginationContent({ className, ...rest }: ComponentProps<'ul'>) {
  return (
    <ul
      data-slot="pagination-content"
      className={cn('flex flex-row items-center gap-1', className)}
      {...mergeUiProps(rest, 'ui.pagination-content part:pagination-content')}
    />
  )
}

interface PaginationLinkProps extends ComponentProps<'a'> {
  isActive?: boolean
  size?: ButtonSize
}

/** Makes links without `href` usable by keyboard, which browsers don't. */
const reachable: ComponentProps<'a'> = {
  role: 'link',
  tabIndex: 0,
  onKeyDown: (event) => {
    if (event.key === 'Enter') event.currentTarget.click()
  },
}

export function PaginationLink({ isActive = false, size = 'icon', className, ...rest }: PaginationLinkProps) {
  return (
    <a
      {...(rest.href === undefined && reachable)}
      aria-current={isActive ? 'page' : undefined}
      data-slot="pagination-link"
      data-active={isActive}
      className={buttonVariants({
        variant: isActive ? 'outline' : 'ghost',
        size,
        className: cn(
          'tabular-nums hover:bg-primary/10 hover:text-primary',
          isActive && 'bg-background text-primary',
          className,
        ),
      })}
      {...mergeUiProps(rest, 'ui.pagination-link part:pagination-link')}
    />
  )
}

export function PaginationPrevious({ className, children, ...rest }: PaginationLinkProps) {
  const { t } = useTranslation()
  return (
    <PaginationLink
      aria-label={t('common.previous_page')}
      size="default"
      className={cn('gap-1 sm:pl-2.5', className)}
      {...mergeUiProps(rest, 'ui.pagination-previous')}
    >
      <ChevronLeftIcon aria-hidden />
      <span className="hidden sm:block">{children ?? t('common.previous_page')}</span>
    </PaginationLink>
  )
}

export function PaginationNext({ className, children, ...rest }: PaginationLinkProps) {
  const { t } = useTranslation()
  return (
    <PaginationLink
      aria-label={t('common.next_page')}
      size="default"
      className={cn('gap-1 sm:pr-2.5', className)}
      {...mergeUiProps(rest, 'ui.pagination-next')}
    >
      <span className="hidden sm:block">{children ?? t('common.next_page')}</span>
      <ChevronRightIcon aria-hidden />
    </PaginationLink>
  )
}

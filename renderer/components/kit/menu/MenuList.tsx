import type { ComponentProps, ReactNode } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

/** A menu that is always visible, such as the list of settings pages. */
export function MenuList({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="menu-list"
      className={cn('flex flex-col gap-0.5', className)}
      {...mergeUiProps(rest, 'ui.menu-list part:menu-list')}
    />
  )
}

interface MenuItemProps extends Omit<ComponentProps<'button'>, 'children'> {
  label: ReactNode
  icon?: ReactNode
  /** Content at the end of the row: a count, a mark, a shortcut. */
  suffix?: ReactNode
  active?: boolean
  variant?: 'ghost'
  labelClassName?: string
}

export function MenuItem({
  label,
  icon,
  suffix,
  active = false,
  variant = 'ghost',
  labelClassName,
  type = 'button',
  className,
  ...rest
}: MenuItemProps) {
  return (
    <button
      type={type}
      data-slot="menu-item"
      data-variant={variant}
      data-active={active}
      className={cn(
        'flex h-8 w-full shrink-0 items-center gap-2 rounded-md px-2 text-left text-sm -outline-offset-2 select-none',
        'transition-colors hover:bg-accent data-[active=true]:bg-secondary data-[active=true]:font-medium',
        'disabled:pointer-events-none disabled:opacity-50',
        '[&_svg]:shrink-0 [&_svg[width="24"]:not([class*="size-"])]:size-4 [&_svg:not([class*="text-"])]:text-icon',
        className,
      )}
      {...mergeUiProps(rest, 'ui.menu-item part:menu-item')}
    >
      {icon}
      <span className={cn('min-w-0 flex-1 truncate', labelClassName)}>{label}</span>
      {suffix && <span className="shrink-0 text-xs text-muted-foreground">{suffix}</span>}
    </button>
  )
}

export function MenuDivider({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      role="separator"
      data-slot="menu-divider"
      className={cn('my-1 h-px shrink-0 bg-border', className)}
      {...mergeUiProps(rest, 'ui.menu-divider part:menu-divider')}
    />
  )
}

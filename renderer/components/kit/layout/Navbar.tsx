import type { ComponentProps } from 'react'

import { Button, type ButtonProps } from '../button/Button'
import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

/** The top bar of a page. */
export function NavbarHeader(props: ComponentProps<'div'>) {
  return <NavbarHeaderContent {...props} />
}

export function NavbarHeaderContent({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      className={cn(
        'flex max-h-(--navbar-height) min-h-(--navbar-height) flex-1 items-center justify-between',
        className,
      )}
      {...mergeUiProps(rest, 'ui.navbar-header-content')}
    />
  )
}

export function NavbarCenter({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      className={cn('flex flex-1 items-center font-bold text-foreground', className)}
      {...mergeUiProps(rest, 'ui.navbar-center')}
    />
  )
}

const tones = {
  default: 'text-icon duration-200 ease-in-out hover:bg-muted hover:text-foreground',
  conversation: [
    'text-icon duration-150 ease-in-out hover:bg-accent/60 hover:text-foreground',
    'data-active:bg-secondary data-active:text-secondary-foreground',
    'data-[state=open]:bg-secondary data-[state=open]:text-secondary-foreground',
  ],
}

export interface NavbarIconProps extends Omit<ButtonProps, 'size' | 'variant'> {
  /** Marks the button while its panel is open. */
  active?: boolean
  tone?: keyof typeof tones
}

export function NavbarIcon({
  active = false,
  tone = 'default',
  type = 'button',
  className,
  ...rest
}: NavbarIconProps) {
  return (
    <Button
      type={type}
      size="icon-navbar"
      variant={tone === 'conversation' && active ? 'secondary' : 'ghost'}
      data-active={active || undefined}
      className={cn(tones[tone], className)}
      {...rest}
    />
  )
}

import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'

import { Button } from '../button/Button'
import { cn } from '../classes'

/** Height by width. */
export const EMPTY_ILLUSTRATION_RATIO = 41 / 64

interface EmptyIllustrationProps {
  variant?: 'inbox' | 'book'
  width: number
  className?: string
}

/** A small drawing in the colour of the text around it. */
export function EmptyIllustration({ variant = 'inbox', width, className }: EmptyIllustrationProps) {
  return (
    <svg
      data-ui="ui.empty-illustration"
      aria-hidden
      width={width}
      height={Math.round(width * EMPTY_ILLUSTRATION_RATIO)}
      viewBox="0 0 64 41"
      fill="none"
      className={className}
    >
      <g transform="translate(0 1)" strokeLinecap="round" strokeLinejoin="round">
        {variant === 'book' ? <Book /> : <Inbox />}
      </g>
    </svg>
  )
}

const outline = { stroke: 'currentColor', strokeOpacity: 0.4 }
const face = { fill: 'currentColor', fillOpacity: 0.05 }

function Inbox() {
  return (
    <>
      <ellipse cx="32" cy="33" rx="32" ry="7" fill="currentColor" fillOpacity="0.08" />
      <path
        d="M18.4 4.7 9.5 15.5h45L45.6 4.7A3 3 0 0 0 43.3 3.6H20.7a3 3 0 0 0-2.3 1.1Z"
        {...face}
        {...outline}
      />
      <path
        d="M9.5 15.5h12.9c1.5 0 2.6 1.2 2.9 2.7.4 2 2 3.3 4 3.3h5.4c2 0 3.6-1.3 4-3.3.3-1.5 1.4-2.7 2.9-2.7h12.9v14.9a3 3 0 0 1-3 3h-39a3 3 0 0 1-3-3Z"
        fill="var(--background)"
      />
      <path
        d="M9.5 15.5h12.9c1.5 0 2.6 1.2 2.9 2.7.4 2 2 3.3 4 3.3h5.4c2 0 3.6-1.3 4-3.3.3-1.5 1.4-2.7 2.9-2.7h12.9v14.9a3 3 0 0 1-3 3h-39a3 3 0 0 1-3-3Z"
        {...face}
        {...outline}
      />
    </>
  )
}

function Book() {
  return (
    <>
      <ellipse cx="32" cy="33" rx="28" ry="6.5" fill="currentColor" fillOpacity="0.08" />
      <path d="M32 11.4C26.6 7.6 20 6.2 11.5 6.6v22.6c8.5-.4 15.1 1 20.5 4.8Z" fill="var(--background)" />
      <path d="M32 11.4C37.4 7.6 44 6.2 52.5 6.6v22.6c-8.5-.4-15.1 1-20.5 4.8Z" fill="var(--background)" />
      <path d="M32 11.4C26.6 7.6 20 6.2 11.5 6.6v22.6c8.5-.4 15.1 1 20.5 4.8Z" {...face} {...outline} />
      <path d="M32 11.4C37.4 7.6 44 6.2 52.5 6.6v22.6c-8.5-.4-15.1 1-20.5 4.8Z" {...face} {...outline} />
      <path d="M16.5 13.2c4-.1 7.3.5 10.5 2m-10.5 3.5c4-.1 7.3.5 10.5 2" {...outline} strokeOpacity="0.25" />
      <path
        d="M57.5 0c.4 2.6 1.4 3.6 4 4-2.6.4-3.6 1.4-4 4-.4-2.6-1.4-3.6-4-4 2.6-.4 3.6-1.4 4-4Z"
        fill="currentColor"
        fillOpacity="0.35"
      />
    </>
  )
}

interface EmptyStateProps {
  illustration?: 'inbox' | 'book'
  /** Shown instead of the drawing. */
  icon?: LucideIcon
  title?: ReactNode
  description?: ReactNode
  actionLabel?: ReactNode
  onAction?: () => void
  secondaryLabel?: ReactNode
  onSecondary?: () => void
  /** Smaller, for narrow containers. */
  compact?: boolean
  /** The reason why there is no content. The illustration is the same for all of them. */
  preset?: 'no-result' | 'no-resource' | 'no-code-tool'
  className?: string
  /** Further buttons beside the two above. */
  children?: ReactNode
}

/** Placeholder for a list or page without content, with buttons for what to do next. */
export function EmptyState({
  illustration = 'inbox',
  icon: Glyph,
  title,
  description,
  actionLabel,
  onAction,
  secondaryLabel,
  onSecondary,
  compact = false,
  className,
  children,
}: EmptyStateProps) {
  const pictureLook = cn('shrink-0 text-muted-foreground', compact ? 'mb-3' : 'mb-4')
  const hasActions = Boolean(actionLabel || secondaryLabel || children)
  const buttonSize = compact ? 'sm' : 'default'
  return (
    <div
      data-ui="ui.empty-state"
      className={cn(
        'flex flex-col items-center justify-center text-center',
        compact ? 'px-4 py-8' : 'flex-1 px-6 py-12',
        className,
      )}
    >
      {Glyph ? (
        <Glyph size={compact ? 28 : 40} strokeWidth={1.5} aria-hidden className={pictureLook} />
      ) : (
        <EmptyIllustration variant={illustration} width={compact ? 48 : 64} className={pictureLook} />
      )}
      {title && (
        <h2
          className={cn(
            'text-muted-foreground',
            compact ? 'text-xs' : 'text-sm',
            description ? 'mb-1.5' : hasActions && (compact ? 'mb-3' : 'mb-5'),
          )}
        >
          {title}
        </h2>
      )}
      {description && (
        <p
          className={cn(
            'text-xs text-muted-foreground',
            compact ? 'mb-3 max-w-80' : 'mb-5 max-w-md leading-relaxed',
          )}
        >
          {description}
        </p>
      )}
      {hasActions && (
        <div className="flex flex-wrap items-center justify-center gap-2">
          {actionLabel && onAction && (
            <Button type="button" variant="outline" size={buttonSize} onClick={onAction}>
              {actionLabel}
            </Button>
          )}
          {secondaryLabel && onSecondary && (
            <Button type="button" variant="ghost" size={buttonSize} onClick={onSecondary}>
              {secondaryLabel}
            </Button>
          )}
          {children}
        </div>
      )}
    </div>
  )
}

import { CircleAlertIcon, CircleCheckIcon, InfoIcon, type LucideIcon, TriangleAlertIcon } from 'lucide-react'
import type { ComponentProps, ReactElement, ReactNode } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

const kinds = {
  info: { Glyph: InfoIcon, box: 'border-info/25 bg-info/8', glyph: 'text-info' },
  success: { Glyph: CircleCheckIcon, box: 'border-success/25 bg-success/8', glyph: 'text-success' },
  warning: { Glyph: TriangleAlertIcon, box: 'border-warning/40 bg-warning/10', glyph: 'text-warning' },
  error: { Glyph: CircleAlertIcon, box: 'border-destructive/25 bg-destructive/8', glyph: 'text-destructive' },
} satisfies Record<string, { Glyph: LucideIcon; box: string; glyph: string }>

interface AlertProps extends ComponentProps<'div'> {
  type?: keyof typeof kinds
  /** The title. */
  message?: ReactNode
  description?: ReactNode
  showIcon?: boolean
  /** Replaces the icon of the type. */
  icon?: ReactElement
  action?: ReactNode
}

/** A notice inside the page, next to what it is about. */
export function Alert({
  type = 'info',
  message,
  description,
  showIcon = false,
  icon,
  action,
  className,
  children,
  ...rest
}: AlertProps) {
  const { Glyph, box, glyph } = kinds[type]
  return (
    <div
      role="alert"
      data-slot="alert"
      data-variant={type}
      className={cn(
        // Where it is narrow, the buttons stand below the text.
        'flex w-full flex-wrap items-center gap-2.5 rounded-lg border px-3 py-2.5 text-sm',
        box,
        className,
      )}
      {...mergeUiProps(rest, 'ui.alert part:alert')}
    >
      <div className="flex min-w-0 flex-1 basis-40 gap-2.5">
        {(showIcon || icon) && (
          <span className={cn('flex h-5 shrink-0 items-center', glyph)}>
            {icon ?? <Glyph size={16} aria-hidden />}
          </span>
        )}
        <div className="flex min-w-0 flex-1 flex-col gap-0.5 wrap-anywhere">
          {message && <div className="font-medium">{message}</div>}
          {description && <div className="text-muted-foreground">{description}</div>}
          {children}
        </div>
      </div>
      {action && <div className="flex items-center gap-2">{action}</div>}
    </div>
  )
}

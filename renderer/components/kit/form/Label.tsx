import { Label as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

export function RequiredMark({ className, ...rest }: ComponentProps<'span'>) {
  return (
    <span className={cn('text-destructive', className)} {...mergeUiProps(rest, 'ui.required-mark')}>
      *
    </span>
  )
}

export interface LabelProps extends ComponentProps<typeof Primitive.Root> {
  required?: boolean
}

export function Label({ required = false, className, children, ...rest }: LabelProps) {
  return (
    <Primitive.Root
      data-slot="label"
      className={cn(
        'flex items-center gap-2 text-sm font-medium select-none',
        'in-data-[disabled=true]:pointer-events-none in-data-[disabled=true]:opacity-50',
        'peer-disabled:cursor-not-allowed peer-disabled:opacity-50',
        className,
      )}
      {...mergeUiProps(rest, 'part:label')}
    >
      {children}
      {required && <RequiredMark aria-hidden className="-ml-1" />}
    </Primitive.Root>
  )
}

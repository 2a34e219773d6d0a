import { type ComponentProps, useId } from 'react'

import { cn } from '../classes'
import { Label, type LabelProps } from '../form/Label'
import { mergeUiProps } from '../uiProps'

interface FieldProps extends ComponentProps<'div'> {
  orientation?: 'vertical' | 'horizontal'
  'data-invalid'?: boolean | 'true'
  'data-disabled'?: boolean | 'true'
}

/** A control with its label and texts, for use outside of a `Form`. */
export function Field({ orientation = 'vertical', className, ...rest }: FieldProps) {
  return (
    <div
      role="group"
      data-slot="field"
      data-orientation={orientation}
      className={cn(
        'group/field flex w-full',
        orientation === 'vertical' ? 'flex-col gap-2' : 'items-center justify-between gap-4',
        className,
      )}
      {...mergeUiProps(rest, 'ui.field part:field')}
    />
  )
}

export function FieldLabel({ className, ...rest }: LabelProps) {
  return (
    <Label
      data-slot="field-label"
      className={cn('w-fit group-data-[invalid=true]/field:text-destructive', className)}
      {...mergeUiProps(rest, 'ui.field-label part:field-label')}
    />
  )
}

/** Title and description in a column beside the control. */
export function FieldContent({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="field-content"
      className={cn('flex min-w-0 flex-1 flex-col gap-0.5', className)}
      {...mergeUiProps(rest, 'ui.field-content part:field-content')}
    />
  )
}

export function FieldTitle({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="field-title"
      className={cn('flex w-fit items-center gap-2 text-sm font-medium', className)}
      {...mergeUiProps(rest, 'ui.field-title part:field-title')}
    />
  )
}

export function FieldDescription({ className, ...rest }: ComponentProps<'p'>) {
  return (
    <p
      data-slot="field-description"
      className={cn('text-xs text-pretty text-muted-foreground', className)}
      {...mergeUiProps(rest, 'ui.field-description part:field-description')}
    />
  )
}

/** The error message of a field; renders nothing without children. */
export function FieldError({ className, children, ...rest }: ComponentProps<'div'>) {
  const id = useId()
  if (!children) return null
  return (
    <div
      ref={describeControl}
      id={id}
      role="alert"
      data-slot="field-error"
      className={cn('text-xs text-destructive', className)}
      {...mergeUiProps(rest, 'ui.field-error part:field-error')}
    >
      {children}
    </div>
  )
}

/** Links an error to its control (`aria-describedby`): screen readers then read it with each focus. */
function describeControl(error: HTMLElement | null) {
  const field = error?.closest('[data-slot=field]')
  const control = field?.querySelector('[aria-invalid=true]:not([aria-describedby])')
  control?.setAttribute('aria-describedby', error!.id)
  return () => control?.removeAttribute('aria-describedby')
}

import { Slot } from 'radix-ui'
import { type ComponentProps, createContext, useContext, useId } from 'react'
import {
  Controller,
  type ControllerProps,
  type FieldPath,
  type FieldValues,
  FormProvider,
  useFormContext,
  useFormState,
} from 'react-hook-form'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'
import { Label, type LabelProps } from './Label'

/** Re-exported, so that pages import everything about forms from here. */
export { useForm, useFormContext, useFormState, useWatch } from 'react-hook-form'

export const Form = FormProvider

const FormFieldContext = createContext<{ name: string } | null>(null)
const FormItemContext = createContext<{ id: string } | null>(null)

/** Binds one field of the form; `render` draws it, as a rule as a `FormItem`. */
export function FormField<Values extends FieldValues, Name extends FieldPath<Values>>(
  props: ControllerProps<Values, Name>,
) {
  return (
    <FormFieldContext value={{ name: props.name }}>
      <Controller {...props} />
    </FormFieldContext>
  )
}

/** The ids and the state of the field around the caller. */
export function useFormField() {
  const field = useContext(FormFieldContext)
  const item = useContext(FormItemContext)
  if (!field) throw new Error('useFormField should be used within <FormField>')
  if (!item) throw new Error('useFormField should be used within <FormItem>')

  const { getFieldState } = useFormContext()
  const formState = useFormState({ name: field.name })
  return {
    id: item.id,
    name: field.name,
    formItemId: `${item.id}-form-item`,
    formDescriptionId: `${item.id}-form-item-description`,
    formMessageId: `${item.id}-form-item-message`,
    ...getFieldState(field.name, formState),
  }
}

export function FormItem({ className, ...rest }: ComponentProps<'div'>) {
  const id = useId()
  return (
    <FormItemContext value={{ id }}>
      <div
        data-slot="form-item"
        className={cn('grid gap-2', className)}
        {...mergeUiProps(rest, 'ui.form-item part:form-item')}
      />
    </FormItemContext>
  )
}

export function FormLabel({ className, ...rest }: LabelProps) {
  const { error, formItemId } = useFormField()
  return (
    <Label
      data-slot="form-label"
      data-error={Boolean(error)}
      htmlFor={formItemId}
      className={cn('data-[error=true]:text-destructive', className)}
      {...mergeUiProps(rest, 'part:form-label')}
    />
  )
}

/** Hands the ids and the error state to the single control inside. */
export function FormControl(props: ComponentProps<typeof Slot.Root>) {
  const { error, formItemId, formDescriptionId, formMessageId } = useFormField()
  return (
    <Slot.Root
      data-slot="form-control"
      id={formItemId}
      aria-describedby={error ? `${formDescriptionId} ${formMessageId}` : formDescriptionId}
      aria-invalid={Boolean(error)}
      {...mergeUiProps(props, 'part:form-control')}
    />
  )
}

export function FormDescription({ className, ...rest }: ComponentProps<'p'>) {
  const { formDescriptionId } = useFormField()
  return (
    <p
      data-slot="form-description"
      id={formDescriptionId}
      className={cn('text-sm text-muted-foreground', className)}
      {...mergeUiProps(rest, 'ui.form-description part:form-description')}
    />
  )
}

/** The error of the field, else its own children; nothing when there is neither. */
export function FormMessage({ className, children, ...rest }: ComponentProps<'p'>) {
  const { error, formMessageId } = useFormField()
  const body = error ? String(error.message ?? '') : children
  if (!body) return null
  return (
    <p
      data-slot="form-message"
      id={formMessageId}
      className={cn('text-sm text-destructive', className)}
      {...mergeUiProps(rest, 'ui.form-message part:form-message')}
    >
      {body}
    </p>
  )
}

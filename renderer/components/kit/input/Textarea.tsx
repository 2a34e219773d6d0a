import { type ChangeEvent, type ComponentProps, useState } from 'react'

import { cn } from '../classes'
import { fieldLook } from '../looks'
import { mergeUiProps } from '../uiProps'
import { nothingStored } from './Input'

interface TextareaInputProps extends Omit<ComponentProps<'textarea'>, 'value' | 'defaultValue'> {
  value?: string
  defaultValue?: string
  onValueChange?: (text: string) => void
  hasError?: boolean
}

/** A text area that grows with its text and refuses to grow beyond `maxLength`. */
export function TextareaInput({
  value,
  defaultValue = '',
  onValueChange,
  onChange,
  hasError = false,
  maxLength,
  className,
  ...rest
}: TextareaInputProps) {
  const [ownText, setOwnText] = useState(defaultValue)
  const text = value ?? ownText

  const change = (event: ChangeEvent<HTMLTextAreaElement>) => {
    onChange?.(event)
    if (event.defaultPrevented) return
    const next = event.currentTarget.value
    // While composing, an input method (IME) may exceed the limit; the browser then cuts the final text.
    const isComposing = (event.nativeEvent as InputEvent).isComposing
    // A text that was too long already may still be shortened step by step.
    if (!isComposing && maxLength && next.length > maxLength && next.length > text.length) return
    setOwnText(next)
    onValueChange?.(next)
  }

  return (
    <textarea
      data-slot="textarea-input"
      dir="auto"
      {...nothingStored}
      {...mergeUiProps(rest, 'ui.textarea-input part:textarea-input')}
      maxLength={maxLength}
      aria-invalid={hasError}
      className={cn(fieldLook, 'field-sizing-content min-h-16 w-full resize-y px-3 py-2', className)}
      value={text}
      onChange={change}
    />
  )
}

interface TextareaCharCountProps extends ComponentProps<'span'> {
  value?: string
  maxLength?: number
}

/** Character count in the lower right corner of the positioned element that contains it and its text area. */
export function TextareaCharCount({ value = '', maxLength, className, ...rest }: TextareaCharCountProps) {
  return (
    <span
      data-slot="textarea-char-count"
      className={cn(
        'pointer-events-none absolute right-2 bottom-2 text-xs text-muted-foreground tabular-nums',
        className,
      )}
      {...mergeUiProps(rest, 'ui.textarea-char-count part:textarea-char-count')}
    >
      {value.length}/{maxLength}
    </span>
  )
}

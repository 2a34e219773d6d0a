import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { fieldLook } from '../looks'
import { mergeUiProps } from '../uiProps'

/** Turns off autocomplete: the browser would store typed texts, even API keys, and suggest them in other fields. */
export const nothingStored = { autoComplete: 'off' } as const

export function Input({ className, ...rest }: ComponentProps<'input'>) {
  return (
    <input
      data-slot="input"
      dir="auto"
      // Otherwise the browser shows a tooltip of its own on an empty required field, in its own language.
      title={rest.required ? '' : undefined}
      {...nothingStored}
      // Placeholders are prose and keep the normal font, also in fields for keys and code.
      className={cn(fieldLook, 'h-9 w-full min-w-0 px-3 py-1 placeholder:font-sans', className)}
      {...mergeUiProps(rest, 'ui.input part:input')}
    />
  )
}

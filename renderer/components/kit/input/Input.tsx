import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { fieldLook } from '../looks'
import { mergeUiProps } from '../uiProps'

/** The browser would store what is typed, keys among it, and offer it again in other fields. */
export const nothingStored = { autoComplete: 'off' } as const

export function Input({ className, ...rest }: ComponentProps<'input'>) {
  return (
    <input
      data-slot="input"
      dir="auto"
      // Otherwise the browser tells whoever points at an empty field to fill it, in its own language.
      title={rest.required ? '' : undefined}
      {...nothingStored}
      // What belongs here is said in words, also where keys and code are typed.
      className={cn(fieldLook, 'h-9 w-full min-w-0 px-3 py-1 placeholder:font-sans', className)}
      {...mergeUiProps(rest, 'ui.input part:input')}
    />
  )
}

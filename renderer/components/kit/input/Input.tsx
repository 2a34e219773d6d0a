import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { fieldLook } from '../looks'
import { mergeUiProps } from '../uiProps'

export function Input({ className, ...rest }: ComponentProps<'input'>) {
  return (
    <input
      data-slot="input"
      dir="auto"
      className={cn(fieldLook, 'h-9 w-full min-w-0 px-3 py-1', className)}
      {...mergeUiProps(rest, 'ui.input part:input')}
    />
  )
}

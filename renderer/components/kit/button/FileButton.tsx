import { useRef } from 'react'

import { Button, type ButtonProps } from './Button'

interface FileButtonProps extends Omit<ButtonProps, 'onClick' | 'children'> {
  'data-ui'?: string
  label: string
  /** File types, in the format of the `accept` attribute. */
  accept: string
  onFile: (file: File) => void
}

/** A button that opens the system's file chooser. */
export function FileButton({ 'data-ui': name, label, accept, onFile, ...rest }: FileButtonProps) {
  const input = useRef<HTMLInputElement>(null)
  return (
    <>
      <input
        ref={input}
        type="file"
        accept={accept}
        aria-label={label}
        data-ui={name}
        className="hidden"
        onChange={({ target }) => {
          const file = target.files?.[0]
          target.value = '' // Otherwise choosing the same file again would fire no change event.
          if (file) onFile(file)
        }}
      />
      <Button type="button" size="sm" variant="outline" {...rest} onClick={() => input.current?.click()}>
        {label}
      </Button>
    </>
  )
}

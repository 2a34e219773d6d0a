import { useRef } from 'react'

import { Button, type ButtonProps } from './Button'

interface FileButtonProps extends Omit<ButtonProps, 'onClick' | 'children'> {
  'data-ui'?: string
  label: string
  /** As `<input type="file">` takes it. */
  accept: string
  onFile: (file: File) => void
}

/** Lets the person choose a file. */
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
          target.value = '' // Choosing the same file again is a change, too.
          if (file) onFile(file)
        }}
      />
      <Button type="button" size="sm" variant="outline" {...rest} onClick={() => input.current?.click()}>
        {label}
      </Button>
    </>
  )
}

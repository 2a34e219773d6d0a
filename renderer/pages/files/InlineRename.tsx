import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, Input } from '@renderer/components/kit'

interface InlineRenameProps {
  value: string
  onConfirm: (name: string) => void
  onCancel: () => void
  className?: string
}

/** The name of a file while it is edited; its ending is left out of what is selected. */
export function InlineRename({ value, onConfirm, onCancel, className }: InlineRenameProps) {
  const { t } = useTranslation()
  const field = useRef<HTMLInputElement>(null)
  /** Taking the field away also takes its focus, which must not count as a second answer. */
  const isDone = useRef(false)

  useEffect(() => {
    // A menu that has just closed gives the focus back first.
    const timer = setTimeout(() => {
      const dot = value.lastIndexOf('.')
      field.current?.focus()
      field.current?.setSelectionRange(0, dot > 0 ? dot : value.length)
    })
    return () => clearTimeout(timer)
  }, [value])

  const finish = (name: string | undefined) => {
    if (isDone.current) return
    isDone.current = true
    if (name) onConfirm(name)
    else onCancel()
  }
  return (
    <Input
      ref={field}
      aria-label={t('files.rename')}
      dir="auto"
      defaultValue={value}
      className={cn('h-7 min-w-0 flex-1 px-1.5 text-sm', className)}
      onClick={(event) => event.stopPropagation()}
      onBlur={(event) => finish(event.currentTarget.value.trim())}
      onKeyDown={(event) => {
        event.stopPropagation()
        if (event.nativeEvent.isComposing) return
        const name = event.currentTarget.value.trim()
        if (event.key === 'Enter' && name) finish(name)
        if (event.key === 'Escape') finish(undefined)
      }}
    />
  )
}

import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, Input, NormalTooltip } from '@renderer/components/kit'

interface InlineRenameProps {
  value: string
  onConfirm: (name: string) => void
  onCancel: () => void
  className?: string
}

/**
 * The name of a file while it is edited; its ending is left out of what is selected. A name that no file can have is
 * not taken over: the field says why.
 */
export function InlineRename({ value, onConfirm, onCancel, className }: InlineRenameProps) {
  const { t } = useTranslation()
  const field = useRef<HTMLInputElement>(null)
  /** Taking the field away also takes its focus, which must not count as a second answer. */
  const isDone = useRef(false)
  const [isFaulty, setIsFaulty] = useState(false)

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
    if (name && !isFaulty) onConfirm(name)
    else onCancel()
  }
  return (
    <NormalTooltip side="bottom" open={isFaulty} content={t('files.error.name_with_slash')}>
      <Input
        ref={field}
        aria-label={t('files.rename')}
        dir="auto"
        defaultValue={value}
        aria-invalid={isFaulty}
        className={cn('h-7 min-w-0 flex-1 px-1.5 text-sm', className)}
        onChange={(event) => setIsFaulty(/[\\/]/.test(event.currentTarget.value))}
        onClick={(event) => event.stopPropagation()}
        onBlur={(event) => finish(event.currentTarget.value.trim())}
        onKeyDown={(event) => {
          event.stopPropagation()
          if (event.nativeEvent.isComposing) return
          const name = event.currentTarget.value.trim()
          if (event.key === 'Enter' && name && !isFaulty) finish(name)
          if (event.key === 'Escape') finish(undefined)
        }}
      />
    </NormalTooltip>
  )
}

import { useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { Input } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'

import { useInPlaceEdit } from '../useInPlaceEdit'

interface NameFieldProps {
  value: string
  /** An empty name changes nothing. */
  onSave: (name: string) => Promise<unknown>
  /** `isEntered`: by the key, and not by going elsewhere. */
  onDone: (isEntered: boolean) => void
}

/** The name of a note or folder while it is edited. */
export function NameField({ value, onSave, onDone }: NameFieldProps) {
  const { t } = useTranslation()
  const isEntered = useRef(false)
  const { startEdit, inputProps } = useInPlaceEdit({
    onSave: async (name) => {
      await onSave(name)
      onDone(isEntered.current)
    },
    onCancel: () => onDone(isEntered.current),
  })
  const start = useLatest(() => startEdit(value))
  useEffect(() => start.current(), [start])
  return (
    <Input
      {...inputProps}
      onKeyDown={(event) => {
        isEntered.current = event.key === 'Enter'
        inputProps.onKeyDown?.(event)
      }}
      aria-label={t('common.name')}
      dir="auto"
      className="h-7 min-w-0 flex-1 px-1.5 text-sm"
    />
  )
}

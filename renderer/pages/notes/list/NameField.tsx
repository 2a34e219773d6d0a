import type { ClipboardEventHandler } from 'react'
import { useTranslation } from 'react-i18next'

import { Input } from '@renderer/components/kit'

import { useInPlaceEdit } from '../useInPlaceEdit'

interface NameFieldProps {
  value: string
  /** An empty name changes nothing. */
  onSave: (name: string) => Promise<unknown>
  onCancel: () => void
  onDone: () => void
  /** Enter or Escape was pressed; the name may still be on its way. */
  onKey: (key: string) => void
  onPaste: ClipboardEventHandler
}

/** The name of a note or folder while it is edited. */
export function NameField({ value, onSave, onCancel, onDone, onKey, onPaste }: NameFieldProps) {
  const { t } = useTranslation()
  const { inputProps } = useInPlaceEdit({
    initialValue: value,
    onSave: async (name) => {
      await onSave(name)
      onDone()
    },
    onCancel: () => {
      onCancel()
      onDone()
    },
  })
  return (
    <Input
      {...inputProps}
      onPaste={onPaste}
      onKeyDown={(event) => {
        inputProps.onKeyDown?.(event)
        if (/^(?:Enter|Escape)$/.test(event.key) && !event.nativeEvent.isComposing) onKey(event.key)
      }}
      aria-label={t('common.name')}
      dir="auto"
      className="h-7 min-w-0 flex-1 px-1.5 text-sm"
    />
  )
}

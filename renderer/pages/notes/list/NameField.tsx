import { useTranslation } from 'react-i18next'

import { Input } from '@renderer/components/kit'

import { useInPlaceEdit } from '../useInPlaceEdit'

interface NameFieldProps {
  value: string
  /** An empty name changes nothing. */
  onSave: (name: string) => Promise<unknown>
  onDone: () => void
  /** The key was pressed; the name may still be on its way. */
  onEnter?: () => void
}

/** The name of a note or folder while it is edited. */
export function NameField({ value, onSave, onDone, onEnter }: NameFieldProps) {
  const { t } = useTranslation()
  const { inputProps } = useInPlaceEdit({
    initialValue: value,
    onSave: async (name) => {
      await onSave(name)
      onDone()
    },
    onCancel: onDone,
  })
  return (
    <Input
      {...inputProps}
      onKeyDown={(event) => {
        inputProps.onKeyDown?.(event)
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) onEnter?.()
      }}
      aria-label={t('common.name')}
      dir="auto"
      className="h-7 min-w-0 flex-1 px-1.5 text-sm"
    />
  )
}

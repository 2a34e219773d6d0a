import type { BinaryToolDefinition } from '@shared/data/preference'
import { useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { FormDialog, Input, Label } from '@renderer/components/kit'

interface AddToolDialogProps {
  /** Tells by itself why it can't be done. */
  onAdd: (definition: BinaryToolDefinition) => Promise<void>
  onClose: () => void
}

const FIELDS = [
  { key: 'name', labelKey: 'settings.dependencies.custom.name', placeholder: 'ruff' },
  { key: 'tool', labelKey: 'settings.dependencies.custom.tool', placeholder: 'pipx:ruff' },
  { key: 'requestedVersion', labelKey: 'settings.dependencies.custom.version', placeholder: 'latest' },
] as const

export function AddToolDialog({ onAdd, onClose }: AddToolDialogProps) {
  const { t } = useTranslation()
  const id = useId()
  const [values, setValues] = useState({ name: '', tool: '', requestedVersion: '' })
  const [isAdding, setIsAdding] = useState(false)
  /** By the time the tool is there, the next one may be written down. */
  const isLeft = useRef(false)
  const leave = () => {
    if (!isLeft.current) onClose()
    isLeft.current = true
  }

  const submit = async () => {
    const [name, tool, requestedVersion] = FIELDS.map(({ key }) => values[key].trim())
    setIsAdding(true)
    try {
      await onAdd({ name: name!, tool: tool! || name!, ...(requestedVersion && { requestedVersion }) })
      leave()
    } catch {
      // The page has told why, and what was typed stays.
    } finally {
      setIsAdding(false)
    }
  }
  return (
    <FormDialog
      title={t('settings.dependencies.add_custom')}
      description={t('settings.dependencies.custom.help')}
      submitLabel={t('settings.dependencies.install')}
      canSubmit={values.name.trim() !== ''}
      isBusy={isAdding}
      canLeave
      onSubmit={submit}
      onClose={leave}
    >
      {FIELDS.map(({ key, labelKey, placeholder }) => (
        <div key={key} className="flex flex-col gap-2">
          <Label htmlFor={`${id}-${key}`}>{t(labelKey)}</Label>
          <Input
            id={`${id}-${key}`}
            autoFocus={key === 'name'}
            spellCheck={false}
            placeholder={placeholder}
            value={values[key]}
            onChange={(event) => setValues({ ...values, [key]: event.target.value })}
          />
        </div>
      ))}
    </FormDialog>
  )
}

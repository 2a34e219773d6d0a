import type { BinaryToolDefinition } from '@shared/data/preference'
import { type FormEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Input,
  Label,
} from '@renderer/components/kit'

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

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    const [name, tool, requestedVersion] = FIELDS.map(({ key }) => values[key].trim())
    setIsAdding(true)
    try {
      await onAdd({ name: name!, tool: tool! || name!, ...(requestedVersion && { requestedVersion }) })
      onClose()
    } catch {
      // The page has told why, and what was typed stays.
    } finally {
      setIsAdding(false)
    }
  }
  return (
    <Dialog open onOpenChange={(isOpen) => isOpen || onClose()}>
      <DialogContent>
        <form className="contents" onSubmit={(event) => void submit(event)}>
          <DialogHeader>
            <DialogTitle>{t('settings.dependencies.add_custom')}</DialogTitle>
            <DialogDescription>{t('settings.dependencies.custom.help')}</DialogDescription>
          </DialogHeader>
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
          <DialogFooter>
            <Button type="button" variant="ghost" onClick={onClose}>
              {t('common.cancel')}
            </Button>
            <Button type="submit" disabled={!values.name.trim()} loading={isAdding}>
              {t('settings.dependencies.install')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

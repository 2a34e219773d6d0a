import { type FormEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { labelled } from '@renderer/i18n/formats'

import { Button } from '../button/Button'
import { errorText } from '../tellFailure'
import { Field, FieldError } from '../field/Field'
import { Input } from '../input/Input'
import { UiDataSlot } from '../uiProps'
import { Dialog, DialogClose, DialogContent, DialogFooter, DialogHeader, DialogTitle } from './Dialog'

interface CreateGroupDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  title: string
  submitLabel: string
  /** Rejects when the group was not created; the caller closes the dialog otherwise. */
  onCreate: (name: string) => Promise<unknown>
  isSubmitting?: boolean
  /** Prefix of the error message when creating the group fails. */
  errorMessage?: string
  namePlaceholder?: string
  nameRequiredMessage?: string
}

/** Asks for the name of a new group. */
export function CreateGroupDialog({ open, onOpenChange, title, ...form }: CreateGroupDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent size="sm" data-ui="ui.create-group-dialog" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
        </DialogHeader>
        <NameForm {...form} />
      </DialogContent>
    </Dialog>
  )
}

/** The form of the dialog. It is mounted at each opening, so that it always starts empty. */
function NameForm({
  submitLabel,
  onCreate,
  isSubmitting = false,
  errorMessage,
  namePlaceholder,
  nameRequiredMessage,
}: Omit<CreateGroupDialogProps, 'open' | 'onOpenChange' | 'title'>) {
  const { t } = useTranslation()
  const [name, setName] = useState('')
  const [error, setError] = useState<string | null>(null)
  const [isCreating, setIsCreating] = useState(false)
  const errorId = useId()
  const isBusy = isSubmitting || isCreating

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (isBusy) return
    if (!name.trim()) {
      setError(nameRequiredMessage ?? t('common.required_field'))
      return
    }
    setError(null)
    setIsCreating(true)
    try {
      await onCreate(name)
    } catch (failure) {
      const reason = await errorText(failure)
      setError(errorMessage && reason ? labelled(errorMessage, reason) : errorMessage || reason)
    } finally {
      setIsCreating(false)
    }
  }

  return (
    <form className="grid gap-4" onSubmit={submit}>
      <Field>
        <Input
          autoFocus
          value={name}
          placeholder={namePlaceholder}
          aria-label={namePlaceholder ?? t('common.name')}
          aria-invalid={Boolean(error)}
          aria-describedby={error ? errorId : undefined}
          onChange={(event) => {
            setName(event.target.value)
            setError(null)
          }}
        />
        <FieldError id={errorId}>{error}</FieldError>
      </Field>
      <DialogFooter>
        <DialogClose asChild>
          <UiDataSlot>
            <Button type="button" variant="outline">
              {t('common.cancel')}
            </Button>
          </UiDataSlot>
        </DialogClose>
        <Button type="submit" loading={isBusy}>
          {submitLabel}
        </Button>
      </DialogFooter>
    </form>
  )
}

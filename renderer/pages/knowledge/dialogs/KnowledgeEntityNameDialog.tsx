import { type FormEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  FieldError,
  FieldLabel,
  Input,
} from '@renderer/components/kit'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'

interface KnowledgeEntityNameDialogProps {
  title: string
  submitLabel: string
  initialName: string
  /** Stands before what a failure says. */
  submitErrorMessage: string
  namePlaceholder: string
  nameRequiredMessage: string
  /** Is given the name without blanks around it. */
  onSubmit: (name: string) => Promise<unknown>
  onClose: () => void
}

/** Gives a base or a group another name. */
export function KnowledgeEntityNameDialog({
  title,
  submitLabel,
  initialName,
  submitErrorMessage,
  namePlaceholder,
  nameRequiredMessage,
  onSubmit,
  onClose,
}: KnowledgeEntityNameDialogProps) {
  const { t } = useTranslation()
  const id = useId()
  const [name, setName] = useState(initialName)
  const [hasTried, setHasTried] = useState(false)
  const [isSaving, setIsSaving] = useState(false)
  const [failure, setFailure] = useState<string>()
  const isMissing = hasTried && !name.trim()

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    setHasTried(true)
    setFailure(undefined)
    if (!name.trim() || isSaving) return
    setIsSaving(true)
    try {
      await onSubmit(name.trim())
      onClose()
    } catch (error) {
      setFailure(formatErrorMessageWithPrefix(error, submitErrorMessage))
      setIsSaving(false)
    }
  }
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        size="sm"
        aria-describedby={undefined}
        onPointerDownOutside={(event) => event.preventDefault()}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
        </DialogHeader>
        <form data-ui="knowledge.entity-name-dialog.action.submit" className="grid gap-4" onSubmit={submit}>
          <Field data-invalid={isMissing || undefined}>
            <FieldLabel htmlFor={id}>{t('common.name')}</FieldLabel>
            <Input
              id={id}
              autoFocus
              value={name}
              placeholder={namePlaceholder}
              aria-invalid={isMissing}
              onFocus={({ currentTarget }) => currentTarget.select()}
              onChange={({ target }) => {
                setName(target.value)
                setFailure(undefined)
              }}
            />
            {isMissing && <FieldError>{nameRequiredMessage}</FieldError>}
            {failure && <FieldError>{failure}</FieldError>}
          </Field>
          <DialogFooter>
            <Button type="button" variant="outline" onClick={onClose}>
              {t('common.cancel')}
            </Button>
            <Button type="submit" loading={isSaving}>
              {submitLabel}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

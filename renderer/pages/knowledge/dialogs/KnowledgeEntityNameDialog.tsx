import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Field, FieldError, FieldLabel, FormDialog, Input } from '@renderer/components/kit'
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

  const submit = async () => {
    setHasTried(true)
    setFailure(undefined)
    if (!name.trim()) return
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
    <FormDialog
      size="sm"
      data-ui="knowledge.entity-name-dialog"
      title={title}
      submitLabel={submitLabel}
      isBusy={isSaving}
      onSubmit={submit}
      onClose={onClose}
    >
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
    </FormDialog>
  )
}

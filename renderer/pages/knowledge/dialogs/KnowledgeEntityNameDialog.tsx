import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Field, FieldError, FieldLabel, FormDialog, Input } from '@renderer/components/kit'
import { useSubmission } from '@renderer/hooks/useSubmission'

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
  const { isBusy, error, setError, submit } = useSubmission()
  const isMissing = hasTried && !name.trim()

  const save = async () => {
    await onSubmit(name.trim())
    onClose()
  }
  return (
    <FormDialog
      size="sm"
      data-ui="knowledge.entity-name-dialog"
      title={title}
      submitLabel={submitLabel}
      isBusy={isBusy}
      error={error}
      onSubmit={() => {
        setHasTried(true)
        if (name.trim()) void submit(save, submitErrorMessage)
      }}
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
            setError(undefined)
          }}
        />
        {isMissing && <FieldError>{nameRequiredMessage}</FieldError>}
      </Field>
    </FormDialog>
  )
}

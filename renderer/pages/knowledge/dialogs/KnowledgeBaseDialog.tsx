import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Field,
  FieldDescription,
  FieldError,
  FieldLabel,
  FormDialog,
  Input,
  OptionSelect,
} from '@renderer/components/kit'
import { useEmbeddingDimensions } from '@renderer/hooks/knowledge'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { useSubmission } from '@renderer/hooks/useSubmission'

import { KnowledgeEmbeddingModelSelect } from '../KnowledgeEmbeddingModelSelect'
import { useKnowledgePage } from '../useKnowledgePage'

interface Values {
  name: string
  groupId: string | null
  embeddingModelId: string | null
}

interface KnowledgeBaseDialogProps {
  title: string
  description?: string
  submitLabel: string
  initial: Values
  /** The person may choose the group, too. */
  hasGroup?: boolean
  /** `dimensions` belong to the model. */
  onSubmit: (values: Values & { dimensions: number | null }) => Promise<void>
  onClose: () => void
}

const NO_GROUP = 'none'

/** A new base: from nothing, or from another one. */
export function KnowledgeBaseDialog({
  title,
  description,
  submitLabel,
  initial,
  hasGroup = false,
  onSubmit,
  onClose,
}: KnowledgeBaseDialogProps) {
  const { t } = useTranslation()
  const { groups } = useKnowledgePage()
  const { fetchDimensions } = useEmbeddingDimensions()
  const id = useId()
  const [values, setValues] = useState(initial)
  const [hasTried, setHasTried] = useState(false)
  const { isBusy, error, setError, submit } = useSubmission()
  const change = (patch: Partial<Values>) => {
    setValues((now) => ({ ...now, ...patch }))
    setError(undefined)
  }
  const { name, groupId, embeddingModelId } = values
  const isNameMissing = hasTried && !name.trim()

  const readDimensions = async (modelId: string) => {
    try {
      return await fetchDimensions(modelId)
    } catch (cause) {
      const message = formatErrorMessageWithPrefix(cause, t('message.error.get_embedding_dimensions'))
      throw new Error(message, { cause })
    }
  }
  const save = async () => {
    const dimensions = embeddingModelId && (await readDimensions(embeddingModelId))
    await onSubmit({ ...values, name: name.trim(), dimensions: dimensions || null })
    onClose()
  }
  return (
    <FormDialog
      size="sm"
      title={title}
      description={description}
      submitLabel={submitLabel}
      isBusy={isBusy}
      error={error}
      onSubmit={() => {
        setHasTried(true)
        if (name.trim()) void submit(save)
      }}
      onClose={onClose}
    >
      <Field data-invalid={isNameMissing || undefined}>
        <FieldLabel htmlFor={`${id}-name`}>{t('common.name')}</FieldLabel>
        <Input
          id={`${id}-name`}
          autoFocus
          value={name}
          aria-invalid={isNameMissing}
          onChange={({ target }) => change({ name: target.value })}
        />
        {isNameMissing && <FieldError>{t('knowledge.name_required')}</FieldError>}
      </Field>
      {hasGroup && groups.length > 0 && (
        <Field>
          <FieldLabel htmlFor={`${id}-group`}>{t('knowledge.groups.label')}</FieldLabel>
          <OptionSelect
            id={`${id}-group`}
            className="w-full"
            value={groupId ?? NO_GROUP}
            options={[
              { value: NO_GROUP, label: t('knowledge.groups.ungrouped') },
              ...groups.map((group) => ({ value: group.id, label: group.name })),
            ]}
            onValueChange={(chosen) => change({ groupId: chosen === NO_GROUP ? null : chosen })}
          />
        </Field>
      )}
      <Field>
        <FieldLabel htmlFor={`${id}-model`}>{t('knowledge.rag.embedding_model')}</FieldLabel>
        <KnowledgeEmbeddingModelSelect
          id={`${id}-model`}
          className="w-full"
          value={embeddingModelId}
          onChange={(modelId) => change({ embeddingModelId: modelId })}
        />
        <FieldDescription>{t('knowledge.rag.hints.embedding_model')}</FieldDescription>
      </Field>
    </FormDialog>
  )
}

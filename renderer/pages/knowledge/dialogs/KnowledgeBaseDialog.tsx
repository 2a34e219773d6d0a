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
import { formatErrorMessage, formatErrorMessageWithPrefix } from '@renderer/services/errors'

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
  const [isSaving, setIsSaving] = useState(false)
  const [failure, setFailure] = useState<string>()
  const change = (patch: Partial<Values>) => {
    setValues((now) => ({ ...now, ...patch }))
    setFailure(undefined)
  }
  const { name, groupId, embeddingModelId } = values
  const isNameMissing = hasTried && !name.trim()

  const readDimensions = async (modelId: string) => {
    try {
      return await fetchDimensions(modelId)
    } catch (error) {
      throw new Error(formatErrorMessageWithPrefix(error, t('message.error.get_embedding_dimensions')), {
        cause: error,
      })
    }
  }
  const submit = async () => {
    setHasTried(true)
    if (!name.trim()) return
    setFailure(undefined)
    setIsSaving(true)
    try {
      const dimensions = embeddingModelId && (await readDimensions(embeddingModelId))
      await onSubmit({ ...values, name: name.trim(), dimensions: dimensions || null })
      onClose()
    } catch (error) {
      setFailure(formatErrorMessage(error))
      setIsSaving(false)
    }
  }
  return (
    <FormDialog
      size="sm"
      title={title}
      description={description}
      submitLabel={submitLabel}
      isBusy={isSaving}
      onSubmit={submit}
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
      {failure && <FieldError>{failure}</FieldError>}
    </FormDialog>
  )
}

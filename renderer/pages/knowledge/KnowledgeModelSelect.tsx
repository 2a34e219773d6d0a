import { isUniqueModelId, type Model, type UniqueModelId } from '@shared/data/model'
import type { ComponentProps } from 'react'
import { useTranslation } from 'react-i18next'

import { ModelSelector, ModelSelectorTriggerButton } from '@renderer/components/model-picker'
import { useModelById } from '@renderer/hooks/models'
import { useProviders } from '@renderer/hooks/providers'

interface KnowledgeModelSelectProps extends Omit<
  ComponentProps<typeof ModelSelectorTriggerButton>,
  'model' | 'providers' | 'placeholder' | 'value' | 'onChange'
> {
  value: string | null
  onChange: (modelId: UniqueModelId | null) => void
  /** Stays the same function. */
  filter: (model: Model) => boolean
  prioritizedProviderIds?: readonly string[]
}

/** A model for a base, or none. */
export function KnowledgeModelSelect({
  value,
  onChange,
  filter,
  prioritizedProviderIds,
  ...button
}: KnowledgeModelSelectProps) {
  const { t } = useTranslation()
  const modelId = value && isUniqueModelId(value) ? value : ''
  const { model } = useModelById(modelId)
  const { providers } = useProviders()
  const none = t('knowledge.rag.rerank_disabled')
  return (
    <ModelSelector
      selectionType="id"
      value={modelId}
      noneOptionLabel={none}
      filter={filter}
      prioritizedProviderIds={prioritizedProviderIds}
      onSelect={(chosen) => onChange(chosen ?? null)}
      trigger={
        <ModelSelectorTriggerButton
          type="button"
          {...button}
          model={model}
          providers={providers}
          // A model that is gone still says which it was.
          placeholder={value ?? none}
        />
      }
    />
  )
}

import type { Model } from '@shared/data/model'
import type { UniqueModelId } from '@shared/data/model'
import { type ComponentProps } from 'react'
import { useTranslation } from 'react-i18next'

import { useModelById } from '@renderer/hooks/models'
import { useProviders } from '@renderer/hooks/providers'

import { ModelSelector, ModelSelectorTriggerButton } from '../../../model-picker'

interface ModelFieldProps extends Omit<
  ComponentProps<typeof ModelSelectorTriggerButton>,
  'value' | 'onChange' | 'model' | 'providers' | 'placeholder'
> {
  value: string | null
  onChange: (model: Model | undefined) => void
  filter: (model: Model) => boolean
  /** Offers to choose none, under this name. */
  noneLabel?: string
}

/** The model of an assistant or agent. */
export function ModelField({ value, onChange, filter, noneLabel, ...trigger }: ModelFieldProps) {
  const { t } = useTranslation()
  const { model } = useModelById(value as UniqueModelId | null)
  const { providers } = useProviders()
  const props = {
    value: model,
    filter,
    align: 'end',
    trigger: (
      <ModelSelectorTriggerButton
        // As high as the fields around it.
        compact
        {...trigger}
        model={model}
        providers={providers}
        placeholder={noneLabel ?? t('chat.input.model_required')}
      />
    ),
  } as const
  return noneLabel === undefined ? (
    <ModelSelector {...props} onSelect={onChange} />
  ) : (
    <ModelSelector {...props} noneOptionLabel={noneLabel} onSelect={onChange} />
  )
}

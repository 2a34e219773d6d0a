import type { Model } from '@shared/data/model'
import type { StoredPreferenceKey } from '@shared/data/preference'
import type { ComponentProps } from 'react'

import { isChatModel, useModelById } from '@renderer/hooks/models'
import { useProviders } from '@renderer/hooks/providers'

import { ModelSelector, ModelSelectorTriggerButton } from '../model-picker'
import { SettingRow } from './SettingLayout'
import { useSetting } from './useSetting'

interface SettingModelProps extends Omit<ComponentProps<typeof SettingRow>, 'children'> {
  preference: Extract<StoredPreferenceKey, `${string}model_id`>
  /** What counts while none is chosen. */
  noneLabel: string
  /** Chat models, unless it says otherwise. Stays the same function. */
  filter?: (model: Model) => boolean
}

/** The row of a setting that is a model. */
export function SettingModel({ preference, noneLabel, filter = isChatModel, ...row }: SettingModelProps) {
  const [modelId, store] = useSetting(preference)
  const { model } = useModelById(modelId)
  const { providers } = useProviders()
  return (
    <SettingRow {...row}>
      {(field) => (
        <ModelSelector
          selectionType="id"
          value={modelId ?? ''}
          noneOptionLabel={noneLabel}
          filter={filter}
          align="end"
          onSelect={(chosen) => void store(chosen ?? null)}
          trigger={
            <ModelSelectorTriggerButton
              {...field}
              model={model}
              providers={providers}
              placeholder={noneLabel}
              className="w-64 max-w-full"
            />
          }
        />
      )}
    </SettingRow>
  )
}

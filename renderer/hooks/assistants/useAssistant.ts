import { isDataApiNotFoundError } from '@shared/data/api/errors'
import type { Assistant, AssistantSettings, UpdateAssistant } from '@shared/data/assistant'
import type { Model, UniqueModelId } from '@shared/data/model'
import {
  reconcileReasoningEffortForModel,
  reconcileWebSearchForModel,
} from '@shared/data/provider/reconcileForModel'
import { useMemo } from 'react'

import { useModelById } from '../models'
import { useProviders } from '../providers'
import { useLatest } from '../useLatest'
import { usePreference } from '../usePreference'
import { useAssistantApiById, useAssistantMutations } from './useAssistants'

/**
 * An assistant and its model; without an assistant, the default model of chats. The functions do nothing while there is
 * no assistant. A chat whose assistant was deleted counts as one without.
 */
export function useAssistant(
  givenId: string | null | undefined,
  { loadDefaultModel = true }: { loadDefaultModel?: boolean } = {},
) {
  const { assistant: found, isLoading, error } = useAssistantApiById(givenId)
  const isGone = isDataApiNotFoundError(error)
  const [id, assistant] = isGone ? [] : [givenId, found]
  const [defaultModelId] = usePreference('chat.default_model_id')
  const modelId = assistant?.modelId ?? (!id && loadDefaultModel ? defaultModelId : null)
  const { model, isLoading: isModelLoading } = useModelById(modelId as UniqueModelId | null)
  const { providers } = useProviders()
  const { updateAssistant } = useAssistantMutations()

  const latest = useLatest({ id, assistant, providers, updateAssistant })
  const operations = useMemo(() => {
    const update = async (patch: UpdateAssistant): Promise<Assistant | undefined> => {
      const current = latest.current
      return current.id ? current.updateAssistant(current.id, patch) : undefined
    }
    return {
      updateAssistant: update,
      updateAssistantSettings: async (settings: Partial<AssistantSettings>) =>
        latest.current.assistant && update({ settings }),
      /** Sets the model, and adapts the settings that it doesn't support. */
      async setModel(next: Model, extraSettings?: Partial<AssistantSettings>): Promise<void> {
        const settings = latest.current.assistant?.settings
        if (!settings) return
        const provider = latest.current.providers.find((candidate) => candidate.id === next.providerId)
        const changes = [
          reconcileReasoningEffortForModel(next, settings.reasoning_effort),
          reconcileWebSearchForModel(next, settings, provider),
          extraSettings,
        ].filter((change) => change !== undefined)
        const merged: AssistantSettings = Object.assign({}, settings, ...changes)
        await update(changes.length ? { modelId: next.id, settings: merged } : { modelId: next.id })
      },
    }
  }, [latest])

  const isModelPending = (Boolean(id) && isLoading) || (Boolean(modelId) && isModelLoading)
  return {
    assistant,
    isLoading,
    error,
    model,
    isModelPending,
    isModelMissing: !isModelPending && !model,
    ...operations,
  }
}

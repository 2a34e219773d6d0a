import { isUniqueModelId } from '@shared/data/model'

import { useAssistants } from '@renderer/hooks/assistants'
import { useDefaultModel, useModelById } from '@renderer/hooks/models'
import { usePreference } from '@renderer/hooks/usePreference'

/** Who answers here: the assistant of the settings, else the first one, with its model or the one for small tasks. */
export function useQuickModel() {
  const [assistantId] = usePreference('feature.quick_assistant.assistant_id')
  const { assistants } = useAssistants()
  const { quickModel } = useDefaultModel()
  const assistant = assistants.find(({ id }) => id === assistantId) ?? assistants[0]
  const ownId = assistant?.modelId
  const { model } = useModelById(isUniqueModelId(ownId) ? ownId : null)
  return { assistant, model: model ?? quickModel }
}

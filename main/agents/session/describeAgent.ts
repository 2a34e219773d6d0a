import type { Agent } from '@shared/data/agent'
import type { MessageSnapshot } from '@shared/data/message'
import { parseUniqueModelId } from '@shared/data/model'
import type { AiUsageSource } from '@shared/data/usage'

/** Who answers, as it is now: names may change later, or be gone. */
export function describeAgent({ id, name, model, modelName, configuration }: Agent): MessageSnapshot {
  const { providerId, modelId } = parseUniqueModelId(model!)
  const emoji = configuration?.avatar
  return {
    id,
    name,
    ...(emoji && { emoji }),
    model: { id: modelId, name: modelName ?? modelId, provider: providerId },
  }
}

/** Who has used the tokens of an answer. */
export const sourceOf = ({ messageSnapshot }: { messageSnapshot: MessageSnapshot }): AiUsageSource => {
  const { id, name, emoji } = messageSnapshot
  return { type: 'agent', id: id ?? null, name: name ?? null, icon: emoji ?? null }
}

import { isFunctionCallingModel, isNonChatModel, type Model } from '@shared/data/model'
import { isClaudeCodeProviderId } from '@shared/data/provider'

/** Claude Code's own models work for agents alone. */
export const isChatModel = (model: Model): boolean =>
  !isNonChatModel(model) && !isClaudeCodeProviderId(model.providerId)

/** Agents work by tools. Of a model that isn't in the catalogue nobody knows whether it can, so it may try. */
export const isAgentModel = (model: Model): boolean =>
  !isNonChatModel(model) && (isFunctionCallingModel(model) || !model.presetModelId)

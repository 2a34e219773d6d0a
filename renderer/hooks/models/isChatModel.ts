import { isFunctionCallingModel, isNonChatModel, type Model } from '@shared/data/model'
import { isClaudeCodeProviderId } from '@shared/data/provider'

/** Whether a model can be used for chats. Those of Claude Code work for agents only. */
export const isChatModel = (model: Model): boolean =>
  !isNonChatModel(model) && !isClaudeCodeProviderId(model.providerId)

/** Whether a model can be used for agents, which need tool calls. One that isn't in the catalogue may try. */
export const isAgentModel = (model: Model): boolean =>
  !isNonChatModel(model) && (isFunctionCallingModel(model) || !model.presetModelId)

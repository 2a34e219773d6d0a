import { isNonChatModel, type Model } from '@shared/data/model'
import { isClaudeCodeProviderId } from '@shared/data/provider'

/** Claude Code's own models work for agents alone. */
export const isChatModel = (model: Model): boolean =>
  !isNonChatModel(model) && !isClaudeCodeProviderId(model.providerId)

import type { HandlersOf } from '@shared/ipc/define'
import type { shortAnswerRoutes } from '@shared/ipc/shortAnswer'

import { application } from '../../core/application'
import { asAiRequest } from '../aiHandlers'
import { findAssistant, getProviderAndModel } from '../requests/records'
import { nullStreamListener } from './StreamListener'
import { WebContentsListener } from './WebContentsListener'

export const shortAnswerHandlers: HandlersOf<typeof shortAnswerRoutes> = {
  'ai.short_answer.open': ({ streamId, ...request }, { senderId }) =>
    asAiRequest('ai.short_answer.open', async () => {
      const uniqueModelId = request.uniqueModelId ?? findModelId(request.assistantId)
      const { model } = getProviderAndModel({ ...request, uniqueModelId })
      application.get('AiStreamManager').streamPrompt({
        ...request,
        streamId,
        uniqueModelId: model.id,
        // They may ask for consent, and nobody could give it here.
        mcpToolIds: [],
        listener: senderId ? new WebContentsListener(senderId, streamId) : nullStreamListener,
      })
    }),
}

/** Assistants without a model of their own have the one that everybody has. */
function findModelId(assistantId: string | undefined): string | undefined {
  const ownId = findAssistant(assistantId)?.modelId
  return ownId ?? application.get('PreferenceService').get('chat.default_model_id') ?? undefined
}

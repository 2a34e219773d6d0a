import type { HandlersOf } from '@shared/ipc/define'
import type { shortAnswerRoutes } from '@shared/ipc/shortAnswer'

import { application } from '../../core/application'
import { asAiRequest } from '../aiHandlers'
import { getProviderAndModel } from '../requests/records'
import { nullStreamListener } from './StreamListener'
import { WebContentsListener } from './WebContentsListener'

export const shortAnswerHandlers: HandlersOf<typeof shortAnswerRoutes> = {
  'ai.short_answer.open': ({ streamId, ...request }, { senderId }) =>
    asAiRequest('ai.short_answer.open', async () => {
      const { model } = getProviderAndModel(request)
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

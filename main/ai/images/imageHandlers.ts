import type { aiImageRoutes } from '@shared/ipc/aiImage'
import type { HandlersOf } from '@shared/ipc/define'

import { application } from '../../core/application'
import { asAiRequest } from '../aiHandlers'
import { keepForGood } from './imageGenerationJob'

/** By the request's id, which the page gives. */
const running = new Map<string, AbortController>()

export const aiImageHandlers: HandlersOf<typeof aiImageRoutes> = {
  'ai.image.generate': ({ requestId, payload }, { senderId }) =>
    asAiRequest('ai.image.generate', async () => {
      const controller = new AbortController()
      running.set(requestId, controller)
      try {
        const { signal } = controller
        const result = await application
          .get('AiService')
          .generateImage({ ...payload, requestOptions: { signal } })
        if (senderId && !application.get('WindowManager').getWindow(senderId)) keepForGood(result.files)
        return result
      } finally {
        running.delete(requestId)
      }
    }),
  'ai.image.abort': ({ requestId }) => running.get(requestId)?.abort(),
}

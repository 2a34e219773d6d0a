import type { aiTraceRoutes } from '@shared/ipc/aiTrace'
import type { HandlersOf } from '@shared/ipc/define'

import { application } from '../../core/application'

export const aiTraceHandlers: HandlersOf<typeof aiTraceRoutes> = {
  'ai.trace.get_spans': ({ topicId, traceId }) =>
    application.get('TraceStorageService').getSpans(topicId, traceId),
}

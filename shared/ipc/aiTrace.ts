import { z } from 'zod'

import type { SpanEntity } from '../ai/spanEntity'
import { defineRoute } from './define'

export const aiTraceRoutes = {
  /** Spans of a conversation's trace, including those of running turns; empty unless developer mode was on. */
  'ai.trace.get_spans': defineRoute({
    input: z.object({ topicId: z.string().min(1), traceId: z.string().regex(/^[0-9a-f]{32}$/) }),
    output: z.custom<SpanEntity[]>(),
  }),
}

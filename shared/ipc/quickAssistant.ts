import { z } from 'zod'

import { defineRoute, nothing } from './define'

export const quickAssistantRoutes = {
  'quick_assistant.close': defineRoute({ input: nothing, output: nothing }),
  /** Keeps the window open when another one gets the focus. */
  'quick_assistant.set_pinned': defineRoute({ input: z.boolean(), output: nothing }),
}

export interface QuickAssistantEvents {
  /** Sent each time the window is shown. */
  'quick_assistant.shown': undefined
}

import { z } from 'zod'

import { defineRoute, nothing } from './define'

export const quickAssistantRoutes = {
  'quick_assistant.close': defineRoute({ input: nothing, output: nothing }),
  /** A pinned window stays when another one gets the focus. */
  'quick_assistant.set_pinned': defineRoute({ input: z.boolean(), output: nothing }),
}

export interface QuickAssistantEvents {
  /** Each time that the window comes onto the screen. */
  'quick_assistant.shown': undefined
}

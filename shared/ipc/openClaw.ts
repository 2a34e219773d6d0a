import { z } from 'zod'

import { UniqueModelIdSchema } from '../data/model'
import { defineRoute, nothing } from './define'

const port = z.number().int().min(1).max(65_535).optional()

export interface OpenClawStatus {
  status: 'stopped' | 'starting' | 'running' | 'error'
  port: number
}

export type OpenClawResult = { success: true } | { success: false; message: string }

/** The gateway of OpenClaw, a third-party program through which agents answer in chats and in the browser. */
export const openClawRoutes = {
  /** Starts the gateway with the chosen model, and returns when it is running. */
  'openclaw.start': defineRoute({ input: z.strictObject({ port }), output: z.custom<OpenClawResult>() }),
  'openclaw.stop': defineRoute({ input: nothing, output: z.custom<OpenClawResult>() }),
  'openclaw.get_status': defineRoute({ input: nothing, output: z.custom<OpenClawStatus>() }),
  /** Writes the model into OpenClaw's settings; a running gateway applies it by itself. */
  'openclaw.sync_config': defineRoute({
    input: z.strictObject({ uniqueModelId: UniqueModelIdSchema, port }),
    output: z.custom<OpenClawResult>(),
  }),
  /** Opens the dashboard in the user's browser, signed in. */
  'openclaw.open_dashboard': defineRoute({ input: nothing, output: z.custom<OpenClawResult>() }),
}

import { z } from 'zod'

import { defineRoute, nothing } from './define'

const result = z.object({ success: z.boolean(), message: z.string().optional() })

/** The OpenVINO Model Server on this computer. */
export const ovmsRoutes = {
  'ovms.is_supported': defineRoute({ input: nothing, output: z.boolean() }),
  'ovms.get_status': defineRoute({
    input: nothing,
    output: z.enum(['not-installed', 'not-running', 'running']),
  }),
  /** The error of a failed installation contains the installer's exit code: "code 101". */
  'ovms.install_binary': defineRoute({ input: nothing, output: nothing }),
  'ovms.start': defineRoute({ input: nothing, output: result }),
  'ovms.stop': defineRoute({ input: nothing, output: result }),
  /** Returns when the model has been downloaded. */
  'ovms.add_model': defineRoute({
    input: z.strictObject({
      modelName: z.string(),
      modelId: z.string(),
      /** Hub to download from; empty: the default. */
      modelSource: z.string(),
      task: z.string(),
    }),
    output: result,
  }),
  'ovms.cancel_add_model': defineRoute({ input: nothing, output: result }),
}

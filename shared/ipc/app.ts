import { z } from 'zod'

import { defineRoute, nothing } from './define'

export const appRoutes = {
  /** Plain facts about the running program. */
  'app.get_info': defineRoute({
    input: nothing,
    output: z.object({
      version: z.string(),
      isPackaged: z.boolean(),
      /** Processor architecture, such as "x64". */
      arch: z.string(),
      /** The user-data folder. */
      appDataPath: z.string(),
      installPath: z.string(),
      homePath: z.string(),
      /** Folder of the catalogues and templates that ship with the program. */
      resourcesPath: z.string(),
      /** The default notes folder. */
      notesPath: z.string(),
    }),
  }),
  /** Sets whether the program starts when the user logs in. */
  'app.set_launch_on_boot': defineRoute({ input: z.boolean(), output: nothing }),
}

import { z } from 'zod'

import { mainProcessCommands } from '../command'
import { defineRoute, nothing } from './define'

export const commandRoutes = {
  /** Runs a command of the main process for the calling window. */
  'command.execute': defineRoute({ input: z.enum(mainProcessCommands), output: nothing }),
  /** While a window records a shortcut, the desktop must leave it all keys. */
  'command.set_recording': defineRoute({ input: z.boolean(), output: nothing }),
}

import { z } from 'zod'

import { mainProcessCommands } from '../command'
import { defineRoute, nothing } from './define'

export const commandRoutes = {
  /** Runs a command of the main process for the calling window. */
  'command.execute': defineRoute({ input: z.enum(mainProcessCommands), output: nothing }),
  /** Suspends global shortcuts while a window records one, so that it receives all keys. */
  'command.set_recording': defineRoute({ input: z.boolean(), output: nothing }),
}

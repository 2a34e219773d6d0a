import { z } from 'zod'

import { defineRoute, nothing } from './define'

/** Why a folder can't hold the user data. */
const relocationReasonSchema = z.enum([
  'source_given',
  'source_missing',
  'target_not_absolute',
  'same_path',
  'target_root',
  'target_inside_source',
  'target_contains_source',
  'target_parent_unwritable',
  'target_protected',
  'target_not_directory',
  'target_in_use',
  'target_work_conflict',
  'target_missing',
  'target_not_empty',
])
export type RelocationReason = z.infer<typeof relocationReasonSchema>

export const userDataRoutes = {
  /** Asks for confirmation, then restarts the program without its data. Returns only when the user declines. */
  'app.data_reset.request': defineRoute({ input: nothing, output: nothing }),
  /**
   * Checks whether a folder could hold the user data. `target` is their path in it; it is empty unless it holds such
   * data.
   */
  'app.user_data_relocation.inspect': defineRoute({
    input: z.object({ path: z.string() }),
    output: z.discriminatedUnion('valid', [
      z.object({ valid: z.literal(true), target: z.string(), targetEmpty: z.boolean() }),
      z.object({ valid: z.literal(false), reason: relocationReasonSchema }),
    ]),
  }),
  /**
   * Restarts the program with its data in another folder: copied there, or those that it already contains. An
   * unsuitable folder is refused with its `RelocationReason` as the error's code.
   */
  'app.user_data_relocation.request': defineRoute({
    input: z.object({ path: z.string(), copy: z.boolean() }),
    output: nothing,
  }),
}

// ---- channels of the relocation window, which opens before the services start -------------------------

export const UserDataRelocationIpcChannels = {
  /** Request: the latest `RelocationProgress`, or nothing before the first. */
  GetProgress: 'relocation:GetProgress',
  /** Message to the window: each new `RelocationProgress`. */
  Progress: 'relocation:Progress',
  /** Request: restarts the program. */
  Restart: 'relocation:Restart',
} as const

export interface RelocationProgress {
  stage: 'preparing' | 'copying' | 'committing' | 'completed' | 'failed'
  /** The old and the new folder. */
  from: string
  to: string
  /** Both are 0 except while copying. */
  bytesCopied: number
  bytesTotal: number
  /** Why it failed. */
  error?: string
}

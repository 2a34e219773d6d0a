import { z } from 'zod'

import type { FailureKind } from '../errors/failureKinds'
import { defineRoute, nothing } from './define'

const releaseInfoSchema = z.object({
  version: z.string(),
  /** Markdown, already in the person's language. */
  releaseNotes: z.union([z.string(), z.array(z.object({ note: z.string().nullable() }))]).optional(),
  releaseDate: z.string().optional(),
})
export type ReleaseInfo = z.infer<typeof releaseInfoSchema>

export const appUpdaterRoutes = {
  /** False where updates are impossible, as in a source checkout. */
  'app.updater.is_available': defineRoute({ input: nothing, output: z.boolean() }),
  /** Returns once it is known whether there is a newer version, and never fails. Events report the rest. */
  'app.updater.check': defineRoute({
    input: nothing,
    output: z.object({ currentVersion: z.string(), updateInfo: releaseInfoSchema.nullable() }),
  }),
  /** Shuts the program down properly and starts the version that was downloaded. */
  'app.updater.quit_and_install': defineRoute({ input: nothing, output: nothing }),
}

/** Sent to main windows, and to tabs in windows of their own. */
export interface AppUpdaterEvents {
  'app.updater.available': ReleaseInfo
  'app.updater.not_available': undefined
  /** From 0 to 100. */
  'app.updater.download_progress': { percent: number }
  'app.updater.downloaded': ReleaseInfo
  'app.updater.error': { message: string; kind: FailureKind }
}

import { z } from 'zod'

import { defineRoute } from './define'

/** Where people share files that a program may read. Each serves them as they are, without a detour. */
export const ASSISTANT_FILE_HOSTS = [
  'raw.githubusercontent.com',
  'gist.githubusercontent.com',
  'gitlab.com',
  'codeberg.org',
  'gitee.com',
] as const

const DownloadSchema = z.union([
  z.object({ text: z.string() }),
  z.object({
    failure: z.enum(['unsupported_protocol', 'invalid_url', 'fetch_failed', 'response_too_large', 'timeout']),
  }),
])
export type AssistantFileDownload = z.infer<typeof DownloadSchema>

/** Files of assistants that others share on the web. */
export const assistantFileRoutes = {
  'assistant_file.download': defineRoute({ input: z.object({ url: z.string() }), output: DownloadSchema }),
}

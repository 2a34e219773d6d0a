import { z } from 'zod'

import { defineRoute } from './define'

/** Hosts on which people share files of assistants. Each serves them directly, without redirects. */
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

/** Downloads files of assistants that others share on the web. */
export const assistantFileRoutes = {
  'assistant_file.download': defineRoute({ input: z.object({ url: z.string() }), output: DownloadSchema }),
}

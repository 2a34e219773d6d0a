import {
  ASSISTANT_FILE_HOSTS,
  type AssistantFileDownload,
  type assistantFileRoutes,
} from '@shared/ipc/assistantFile'
import type { HandlersOf } from '@shared/ipc/define'

import { loggerService } from '../core/logger'
import { fetchRemoteText, RemoteContentTooLargeError } from './remoteFetch'

const logger = loggerService.withContext('AssistantFiles')

const LIMITS = { timeoutMs: 30_000, maxBytes: 5 * 1024 ** 2 }

/** Follows no redirect, which could lead to any other host. */
export async function downloadAssistantFile(
  address: string,
  fetchText: typeof fetchRemoteText = fetchRemoteText,
): Promise<AssistantFileDownload> {
  const url = URL.parse(address.trim())
  if (!url) return { failure: 'invalid_url' }
  if (url.protocol !== 'https:') return { failure: 'unsupported_protocol' }
  const isAllowed = ASSISTANT_FILE_HOSTS.some((host) => host === url.host) && !url.username && !url.password
  if (!isAllowed) return { failure: 'invalid_url' }
  try {
    return { text: await fetchText(url.href, LIMITS) }
  } catch (error) {
    logger.warn('Failed to download a file of assistants', { host: url.host, error })
    if (error instanceof RemoteContentTooLargeError) return { failure: 'response_too_large' }
    const isLate = error instanceof Error && error.name === 'TimeoutError'
    return { failure: isLate ? 'timeout' : 'fetch_failed' }
  }
}

export const assistantFileHandlers: HandlersOf<typeof assistantFileRoutes> = {
  'assistant_file.download': ({ url }) => downloadAssistantFile(url),
}

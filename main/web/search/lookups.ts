import { randomBytes } from 'node:crypto'

import type { WebLookupResult } from '@shared/ai/webLookup'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { classifyWebLookupError, type WebLookupFailure } from './lookupFailure'
import type { WebSearchResponse } from './types'

const logger = loggerService.withContext('WebLookup')

/** For tools: failures are answers that a model can act on. Only a call that was stopped throws. */
export const searchWeb = (query: string, signal?: AbortSignal) =>
  lookUp('searchKeywords', { query }, signal, () =>
    application.get('WebSearchService').searchKeywords({ keywords: [query] }, { signal }),
  )

export const fetchWeb = (urls: string[], signal?: AbortSignal) =>
  lookUp('fetchUrls', { urls }, signal, () =>
    application.get('WebSearchService').fetchUrls({ urls }, { signal }),
  )

async function lookUp(
  operation: string,
  input: object,
  signal: AbortSignal | undefined,
  ask: () => Promise<WebSearchResponse>,
): Promise<WebLookupResult[] | WebLookupFailure> {
  try {
    return mapResponse(await ask())
  } catch (error) {
    if (signal?.aborted || (error instanceof Error && error.name === 'AbortError')) throw error
    logger.error(`webSearchService.${operation} failed`, { ...input, error })
    return classifyWebLookupError(error)
  }
}

/** Every result gets an id of its own in the conversation, by which the answer cites it. */
function mapResponse({ results }: WebSearchResponse): WebLookupResult[] {
  const call = randomBytes(4).toString('hex')
  return results.map(({ title, url, content }, index) => ({
    id: `${call}-${index + 1}`,
    title,
    url,
    content,
  }))
}

import { sliceByTokens } from '@shared/ai/tokenEstimate'
import { type BlacklistRule, compileBlacklistEntry } from '@shared/data/webSearch'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { loggerService } from '../../core/logger'
import type { WebSearchResponse, WebSearchResult, WebSearchRuntimeConfig } from './types'

const logger = loggerService.withContext('WebSearchFilter')

/** Without the websites that the user has blocked. */
export function filterWebSearchResponseWithBlacklist(
  response: WebSearchResponse,
  entries: readonly string[],
): WebSearchResponse {
  if (response.results.length === 0 || entries.length === 0) return response
  const rules = compileBlacklistPatterns(entries)
  return { ...response, results: response.results.filter(({ url }) => !isBlocked(url, rules)) }
}

function compileBlacklistPatterns(entries: readonly string[]): BlacklistRule[] {
  return entries
    .filter((entry) => entry.trim() !== '')
    .flatMap((pattern) => {
      try {
        return compileBlacklistEntry(pattern)
      } catch (error) {
        logger.warn('Invalid web search blacklist entry', { pattern, error: getErrorMessage(error) })
        return []
      }
    })
}

function isBlocked(url: string, rules: readonly BlacklistRule[]): boolean {
  const parsed = URL.parse(url)
  if (!parsed) {
    logger.warn('Failed to apply web search blacklist to result URL', { url })
    return false
  }
  return rules.some((rule) => rule(parsed))
}

/** Shortened as the user has chosen. */
export function postProcessWebSearchResponse(
  response: WebSearchResponse,
  { compression }: Pick<WebSearchRuntimeConfig, 'compression'>,
): WebSearchResponse {
  if (response.results.length === 0 || compression.method !== 'cutoff') return response
  return { ...response, results: applyCutoff(response.results, compression.cutoffLimit) }
}

/** Every result gets the same share of the limit. */
function applyCutoff(results: readonly WebSearchResult[], limit: number): WebSearchResult[] {
  if (!limit) return [...results]
  const share = Math.max(1, Math.floor(limit / results.length))
  return results.map((result) => {
    const content = sliceByTokens(result.content, share)
    return content.length < result.content.length ? { ...result, content: `${content}...` } : result
  })
}

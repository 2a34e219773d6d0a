import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'

import { loggerService } from '../../../services/core/logger'
import { messageOf } from '../vertex/VertexAiService'
import { openRouterFetcher, ppioFetcher, vertexFetcher } from './combined'
import type { ListOptions, ModelListFetcher } from './request'
import {
  aiHubMixFetcher,
  anthropicFetcher,
  copilotFetcher,
  gatewayFetcher,
  geminiFetcher,
  githubFetcher,
  jinaFetcher,
  newApiFetcher,
  ollamaFetcher,
  openAICompatibleFetcher,
  openAIFetcher,
  ovmsFetcher,
  togetherFetcher,
} from './single'

const logger = loggerService.withContext('ModelList')

/** The first that matches lists; the last takes every provider. */
const fetchers: readonly ModelListFetcher[] = [
  aiHubMixFetcher,
  ollamaFetcher,
  geminiFetcher,
  vertexFetcher,
  githubFetcher,
  copilotFetcher,
  ovmsFetcher,
  togetherFetcher,
  newApiFetcher,
  openRouterFetcher,
  ppioFetcher,
  gatewayFetcher,
  anthropicFetcher,
  jinaFetcher,
  openAIFetcher,
  openAICompatibleFetcher,
]

/** The models that a provider's service offers, asked anew each time. Without `throwOnError` a failure lists none. */
export async function listModels(
  provider: Provider,
  signal?: AbortSignal,
  options: ListOptions = {},
): Promise<Model[]> {
  try {
    const fetcher = fetchers.find(({ match }) => match(provider))!
    return await fetcher.fetch(provider, signal, options)
  } catch (error) {
    logger.error('Error listing models', { providerId: provider.id, error: messageOf(error) })
    if (options.throwOnError) throw error
    return []
  }
}

import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { loggerService } from '../../../core/logger'

const logger = loggerService.withContext('ModelList')

export interface ListOptions {
  throwOnError?: boolean
}

/** The models that a provider's service offers, asked anew each time. Without `throwOnError` a failure lists none. */
export async function listModels(
  provider: Provider,
  signal?: AbortSignal,
  options: ListOptions = {},
): Promise<Model[]> {
  try {
    const { fetchers } = await import('./fetchers')
    const fetcher = fetchers.find(({ match }) => match(provider))!
    return await fetcher.fetch(provider, signal, options)
  } catch (error) {
    logger.error('Error listing models', { providerId: provider.id, error: getErrorMessage(error) })
    if (options.throwOnError) throw error
    return []
  }
}

import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { KnownError } from '@shared/errors/failureKinds'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { loggerService } from '../../../core/logger'
import type { ListOptions } from './request'

const logger = loggerService.withContext('ModelList')

/** Long lists take a few seconds; a service that takes longer is not there. */
const TIMEOUT_MS = 30_000

/** The models that a provider's service offers, asked anew each time. Without `throwOnError` a failure lists none. */
export async function listModels(
  provider: Provider,
  signal?: AbortSignal,
  options: ListOptions = {},
): Promise<Model[]> {
  const patience = new AbortController()
  const giveUp = () => patience.abort(new KnownError('too_slow', 'The service does not answer'))
  const timer = setTimeout(giveUp, options.timeoutMs ?? TIMEOUT_MS)
  try {
    const { fetchers } = await import('./fetchers')
    const fetcher = fetchers.find(({ match }) => match(provider))!
    const signals = signal ? AbortSignal.any([signal, patience.signal]) : patience.signal
    return await fetcher.fetch(provider, signals, options)
  } catch (error) {
    if (options.throwOnError) throw error
    logger.error('Error listing models', { providerId: provider.id, error: getErrorMessage(error) })
    return []
  } finally {
    clearTimeout(timer)
  }
}

import type { Provider } from '@shared/data/provider'

import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ProviderSettings')

/** Who has taken models wants to use them. `source` names what has brought them. */
export async function enableProviderWhenModelsAvailable(
  provider: Pick<Provider, 'id' | 'isEnabled'> | undefined,
  enableProvider: () => Promise<unknown>,
  modelCount: number,
  source: string,
): Promise<void> {
  if (!provider || provider.isEnabled || modelCount <= 0) return
  try {
    await enableProvider()
  } catch (error) {
    logger.error('Failed to enable provider with pin-to-top when models are available', {
      providerId: provider.id,
      modelCount,
      source,
      error,
    })
    throw error
  }
}

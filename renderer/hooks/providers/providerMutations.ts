import type { Provider, UpdateProviderDto } from '@shared/data/provider'
import { useMemo } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

import { useMutation } from '../dataApi'
import { logFailure } from '../logFailure'

const logger = loggerService.withContext('useProviders')

const providerRefreshPaths = (providerId: string): string[] => [
  '/providers',
  `/providers/${providerId}`,
  `/providers/${providerId}/*`,
]
const refresh = ({ args }: { args: { params: { providerId: string } } }) =>
  providerRefreshPaths(args.params.providerId)

/** Changes and removes any provider. Both operations reject with the data API's error. */
export function useProviderActions() {
  const { trigger: update } = useMutation('PATCH', '/providers/:providerId', { refresh })
  const { trigger: remove } = useMutation('DELETE', '/providers/:providerId', { refresh })
  return useMemo(
    () => ({
      updateProviderById: (providerId: string, changes: UpdateProviderDto): Promise<Provider> => {
        const writing = update({ params: { providerId }, body: changes })
        return logFailure(logger, 'Failed to update provider', { providerId }, writing)
      },
      deleteProviderById: async (providerId: string): Promise<void> => {
        const writing = remove({ params: { providerId } })
        await logFailure(logger, 'Failed to delete provider', { providerId }, writing)
      },
    }),
    [update, remove],
  )
}

/** Changes one provider. */
export function useProviderMutations(providerId: string) {
  const { updateProviderById } = useProviderActions()
  return useMemo(() => {
    const updateProvider = (changes: UpdateProviderDto) => updateProviderById(providerId, changes)
    return {
      updateProvider,
      /** Enables the provider, which also moves it to the top of the list. */
      enableProvider: () => updateProvider({ isEnabled: true }),
      updateAuthConfig: (authConfig: NonNullable<UpdateProviderDto['authConfig']>) =>
        updateProvider({ authConfig }),
    }
  }, [providerId, updateProviderById])
}

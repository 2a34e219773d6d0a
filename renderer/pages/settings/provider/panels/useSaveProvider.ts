import type { UpdateProviderDto } from '@shared/data/provider'

import { useProvider } from '@renderer/hooks/providers'
import { tellFailure } from '@renderer/services/tellFailure'

/** Stores a change, and says so when it can't be. `what` names it in the log. */
export function useSaveProvider(providerId: string) {
  const { provider, updateProvider } = useProvider(providerId)
  const save = async (what: string, changes: UpdateProviderDto): Promise<boolean> => {
    try {
      await updateProvider(changes)
      return true
    } catch (error) {
      tellFailure(error, 'settings.provider.save_failed', `Failed to ${what}`, { providerId })
      return false
    }
  }
  return { provider, save }
}

import type { UpdateProviderDto } from '@shared/data/provider'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { useProvider } from '@renderer/hooks/providers'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ProviderSpecificSettings')

/** Stores a change, and says so when it can't be. `what` names it in the log. */
export function useSaveProvider(providerId: string) {
  const { t } = useTranslation()
  const { provider, updateProvider } = useProvider(providerId)
  const save = async (what: string, changes: UpdateProviderDto): Promise<boolean> => {
    try {
      await updateProvider(changes)
      return true
    } catch (error) {
      logger.error(`Failed to ${what}`, { providerId, error })
      toast.error(t('settings.provider.save_failed'))
      return false
    }
  }
  return { provider, save }
}

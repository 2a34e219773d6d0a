import { useEffect, useRef } from 'react'

import { useProvider, useProviderApiKeys } from '@renderer/hooks/providers'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ProviderOnboarding')

/** Switches a provider on when its first key comes. One that had a key, or that the user switched off, stays. */
export function useProviderOnboardingAutoEnable({
  providerId,
  isOnboarding,
}: {
  providerId: string
  isOnboarding: boolean
}): void {
  const { provider, updateProvider } = useProvider(providerId)
  const { data } = useProviderApiKeys(providerId)
  const hasKey = data?.keys.some(({ key, isEnabled }) => isEnabled && key.trim() !== '')
  const seen = useRef(new Map<string, boolean>())
  const isEnabled = provider?.isEnabled
  useEffect(() => {
    if (!isOnboarding || hasKey === undefined) return
    const hadKey = seen.current.get(providerId)
    seen.current.set(providerId, hasKey)
    if (isEnabled !== false || !hasKey || hadKey !== false) return
    updateProvider({ isEnabled: true }).catch((error: unknown) =>
      logger.error('Failed to auto-enable onboarding provider', { providerId, error }),
    )
  }, [isOnboarding, providerId, hasKey, isEnabled, updateProvider])
}

import { useState, useSyncExternalStore } from 'react'

import i18n from '@renderer/i18n'
import { labelled } from '@renderer/i18n/formats'
import { cacheService } from '@renderer/services/cache/CacheService'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { showNotice } from '@renderer/services/notices'

import { useSharedCacheValue } from './useCache'
import { useMultiplePreferences } from './usePreference'

const PREFERENCES = {
  enabled: 'feature.api_gateway.enabled',
  host: 'feature.api_gateway.host',
  port: 'feature.api_gateway.port',
  apiKey: 'feature.api_gateway.api_key',
} as const

const onCacheReady = (listener: () => void) => cacheService.onSharedCacheReady(listener)

type Action = 'start' | 'stop' | 'restart'

/** The local API gateway, through which other programs use the models. A notice tells the user how each action ends. */
export function useApiGateway() {
  const [apiGatewayConfig, setApiGatewayConfig] = useMultiplePreferences(PREFERENCES)
  const apiGatewayRunning = useSharedCacheValue('feature.api_gateway.running') ?? false
  const apiGatewayFailure = useSharedCacheValue('feature.api_gateway.start_failure')
  const isKnown = useSyncExternalStore(onCacheReady, cacheService.isSharedCacheReady)
  const [isBusy, setIsBusy] = useState(false)

  /** Runs an action and resolves to whether it succeeded. */
  const run = async (action: Action): Promise<boolean> => {
    if (isBusy || !isKnown) return false
    setIsBusy(true)
    const failure = await askGateway(action)
    setIsBusy(false)
    if (failure === undefined) showNotice('success', i18n.t(`apiGateway.messages.${action}Success`))
    else {
      const words = i18n.t(`apiGateway.messages.${action}Error`)
      showNotice('error', failure ? labelled(words, failure) : words)
    }
    return failure === undefined
  }
  return {
    apiGatewayConfig,
    setApiGatewayConfig,
    apiGatewayRunning,
    apiGatewayFailure,
    apiGatewayLoading: isBusy || !isKnown,
    startApiGateway: () => run('start'),
    stopApiGateway: () => run('stop'),
    restartApiGateway: () => run('restart'),
  }
}

/** Runs an action without telling the user. Resolves to the error text if it fails. */
export async function askGateway(action: Action): Promise<string | undefined> {
  try {
    const { success, error = '' } = await ipcApi.request(`api_gateway.${action}`)
    return success ? undefined : error
  } catch (error) {
    return formatErrorMessage(error)
  }
}

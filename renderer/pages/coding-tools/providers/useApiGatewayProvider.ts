import { CLI_API_GATEWAY_PROVIDER_ID } from '@shared/data/preference'
import { DEFAULT_API_FEATURES, DEFAULT_PROVIDER_SETTINGS, type Provider } from '@shared/data/provider'
import { useCallback, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { askGateway, useApiGateway } from '@renderer/hooks/useApiGateway'
import { useLatest } from '@renderer/hooks/useLatest'
import i18n from '@renderer/i18n'
import { preferenceService } from '@renderer/services/PreferenceService'

const DEFAULT_GATEWAY_HOST = '127.0.0.1'
const DEFAULT_GATEWAY_PORT = 23333
const KEY = 'feature.api_gateway.api_key'

/** Vorelith's own gateway as one more provider: behind it are the models of all others. */
export function useApiGatewayProvider() {
  const { t } = useTranslation()
  const gateway = useApiGateway()
  const { host, port, apiKey } = gateway.apiGatewayConfig
  const name = t('code.api_gateway.title')

  const provider = useMemo((): Provider => {
    const baseUrl = `http://${host || DEFAULT_GATEWAY_HOST}:${port || DEFAULT_GATEWAY_PORT}`
    return {
      id: CLI_API_GATEWAY_PROVIDER_ID,
      name,
      endpointConfigs: {
        'anthropic-messages': { baseUrl },
        'openai-chat-completions': { baseUrl },
        'openai-responses': { baseUrl },
      },
      apiKeys: [{ id: 'gateway', isEnabled: true }],
      authType: 'api-key',
      serverTools: [],
      apiFeatures: DEFAULT_API_FEATURES,
      settings: DEFAULT_PROVIDER_SETTINGS,
      isEnabled: true,
    }
  }, [host, port, name])

  const latest = useLatest(gateway)
  /** Starts it when it doesn't run, and answers its key. */
  const ensureReady = useCallback(async (): Promise<string> => {
    const { apiGatewayRunning, apiGatewayConfig, setApiGatewayConfig } = latest.current
    if (!apiGatewayRunning) {
      const failure = await askGateway('start')
      if (failure !== undefined) throw new Error(failure || i18n.t('apiGateway.messages.startError'))
    } else if (!apiGatewayConfig.enabled) await setApiGatewayConfig({ enabled: true })
    // The first start makes the key, which this page needn't have heard of yet.
    const stored = await window.api.preference.getMultipleRaw([KEY])
    const key = stored[KEY] || preferenceService.peek(KEY)
    if (!key) throw new Error('API gateway did not provide a key')
    return key
  }, [latest])

  return useMemo(() => ({ provider, apiKey, ensureReady }), [provider, apiKey, ensureReady])
}

export type ApiGatewayProvider = ReturnType<typeof useApiGatewayProvider>

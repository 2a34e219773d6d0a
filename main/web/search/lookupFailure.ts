import { getErrorMessage } from '@shared/utils/errorMessage'

import { WebSearchConfigError, type WebSearchConfigErrorCode } from './WebSearchConfigError'

/** Why a model got no results. A terminal one ends its turn: the user must do something first. */
export interface WebLookupFailure {
  error: string
  retryable: boolean
  terminal?: true
  userMessage?: string
  i18nKey?: string
}

const WEB_NETWORK_ERROR_MESSAGE =
  'The network answered with proxy addresses; web access is not possible right now'
const NETWORK_ERROR_KEY = 'web_lookup_network_error'
const PROVIDER_UNAVAILABLE_KEY = 'web_search_provider_unavailable'

const WEB_CONFIG_ERROR_PRESENTATION: Record<
  WebSearchConfigErrorCode,
  { userMessage: string; i18nKey: string }
> = {
  provider_not_configured: {
    userMessage: 'No web search provider is set up',
    i18nKey: PROVIDER_UNAVAILABLE_KEY,
  },
  capability_unsupported: {
    userMessage: 'The web search provider can not do this',
    i18nKey: PROVIDER_UNAVAILABLE_KEY,
  },
  api_key_missing: {
    userMessage: 'The web search provider has no API key',
    i18nKey: 'web_search_api_key_missing',
  },
  api_host_missing: {
    userMessage: 'The web search provider has no API address',
    i18nKey: 'web_search_api_host_missing',
  },
  api_host_invalid: {
    userMessage: 'The API address of the web search provider is not valid',
    i18nKey: 'web_search_api_host_invalid',
  },
}

/** Proxies that answer every name with an address of their own take these (198.18.0.0/15). */
export const isProxyFakeIpError = (message: string): boolean =>
  /DNS resolved to local or private address \(.* -> 198\.1[89]\./.test(message)

export function classifyWebLookupError(error: unknown): WebLookupFailure {
  const message = describe(error)
  if (error instanceof WebSearchConfigError) {
    return {
      error: message,
      retryable: false,
      terminal: true,
      ...WEB_CONFIG_ERROR_PRESENTATION[error.code],
    }
  }
  if (!isProxyFakeIpError(message)) return { error: message, retryable: true }
  return {
    error: WEB_NETWORK_ERROR_MESSAGE,
    retryable: false,
    terminal: true,
    userMessage: WEB_NETWORK_ERROR_MESSAGE,
    i18nKey: NETWORK_ERROR_KEY,
  }
}

/** Of several attempts each had a reason of its own. */
function describe(error: unknown): string {
  if (!(error instanceof AggregateError)) return getErrorMessage(error)
  return `${error.message}: ${[...new Set(error.errors.map(getErrorMessage))].join('; ')}`
}

/** What the model is told to do about it. */
export function webLookupNote({ i18nKey, error }: Pick<WebLookupFailure, 'i18nKey' | 'error'>): string {
  if (i18nKey === NETWORK_ERROR_KEY || isProxyFakeIpError(error)) {
    return 'The web cannot be reached because a proxy answers with placeholder addresses. Do not try again; tell the user to change the DNS mode of the proxy.'
  }
  if (i18nKey === PROVIDER_UNAVAILABLE_KEY) {
    return 'No web search provider is set up for this. Do not try again; tell the user to choose one in the settings under "Web search".'
  }
  if (i18nKey?.startsWith('web_search_api_')) {
    return 'The web search provider is not set up completely. Do not try again; tell the user to complete its key and address in the settings under "Web search".'
  }
  return 'The lookup failed. Try once more with other words or another address, or answer without it and say so.'
}

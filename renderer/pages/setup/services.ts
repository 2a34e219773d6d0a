import { getSearchMatchScore } from '@shared/data/model'
import { hasAddress, isLoginBasedProvider, type Provider } from '@shared/data/provider'

import { getProviderDisplayName, getProviderSearchFields } from '@renderer/hooks/providers'
import { compareNames } from '@renderer/i18n/formats'

/** Most newcomers have a key of one of these. */
const WELL_KNOWN = ['openai', 'anthropic', 'gemini', 'openrouter', 'deepseek', 'mistral', 'grok', 'ollama']

/**
 * Those in use first, then the well-known ones. All others are there for who looks for them, also those that a key
 * alone doesn't connect.
 */
export function listServices(providers: readonly Provider[], search = ''): Provider[] {
  const words = search.trim()
  const rank = ({ id, isEnabled, presetProviderId }: Provider) => {
    if (isEnabled || presetProviderId === undefined) return -1
    const place = WELL_KNOWN.indexOf(id)
    return place < 0 ? WELL_KNOWN.length : place
  }
  return providers
    .filter(({ defaultChatEndpoint }) => defaultChatEndpoint !== undefined)
    .filter((provider) => words || (canConnect(provider) && rank(provider) < WELL_KNOWN.length))
    .filter((provider) => !words || getSearchMatchScore(words, getProviderSearchFields(provider)) !== null)
    .toSorted(
      (a, b) => rank(a) - rank(b) || compareNames(getProviderDisplayName(a), getProviderDisplayName(b)),
    )
}

/** By a key and perhaps an address. Some are signed in to, and some need more; they have their page in the settings. */
export const canConnect = (provider: Provider): boolean =>
  !isLoginBasedProvider(provider) &&
  !provider.authMethods?.includes('iam') &&
  provider.defaultChatEndpoint !== undefined &&
  (provider.presetProviderId === undefined || hasAddress(provider))

/** Servers on the user's own machine or of their own choice may stand elsewhere tomorrow. */
export const hasOwnAddress = ({ presetProviderId, authOptional }: Provider): boolean =>
  presetProviderId === undefined || authOptional === true

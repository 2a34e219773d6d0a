export { useProviderActions, useProviderMutations } from './providerMutations'
export { PROVIDER_TYPES } from './providerTypes'
export {
  getProviderDisplayName,
  useProviderApiKeys,
  useProviderAuthConfig,
  useProviderById,
  useProviderDisplayName,
  useProviderPreset,
} from './providerQueries'
export { useProvider, useProviders } from './useProviders'

export { useProviderActions, useProviderMutations } from './providerMutations'
export {
  getProviderDisplayName,
  useProviderApiKeys,
  useProviderAuthConfig,
  useProviderById,
  useProviderPreset,
} from './providerQueries'
export { getProviderSearchFields } from './providerSearch'
export { useProvider, useProviders } from './useProviders'

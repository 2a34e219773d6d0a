export { ProviderAvatar } from './ProviderAvatar'
export { ProviderLogoPicker } from './ProviderLogoPicker'

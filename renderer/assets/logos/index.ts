/** Logos by name: cheap to refer to, loaded when the first one is shown. */
export { loadModelIconCatalog, loadProviderIconCatalog, useIcon } from './iconLoader'
export {
  getModelLogoRef,
  type IconRef,
  modelIconRef,
  type ModelWithLogo,
  PROVIDER_ICON_META_CATALOG,
  providerIconRef,
  resolveProviderIconRef,
} from './iconRegistry'
export { IconAvatar, type IconObject } from './logo'
export { getIconDisplayConfig, getMiniAppsLogoRef, toIconStyle, useMiniAppLogo } from './miniAppLogos'

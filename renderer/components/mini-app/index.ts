export { MiniAppIcon, MiniAppLogoAvatar } from './MiniAppLogo'
export { WebviewContainer } from './WebviewContainer'

import type { HandlersOf } from '@shared/ipc/define'
import type { logoRoutes } from '@shared/ipc/logo'

import { miniAppService } from '../data/miniApp/MiniAppService'
import { providerService } from '../data/provider/ProviderService'
import { bindLogoImage } from './entityImage'

export const logoHandlers: HandlersOf<typeof logoRoutes> = {
  'mini_app.set_logo': ({ appId, image }) =>
    bindLogoImage(image, (logo) => miniAppService.update(appId, { logo })),
  'provider.set_logo': ({ providerId, image }) =>
    bindLogoImage(image, (logo) => providerService.update(providerId, { logo })),
}

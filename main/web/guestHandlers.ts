import type { HandlersOf } from '@shared/ipc/define'
import type { guestRoutes } from '@shared/ipc/guest'
import { isWebAddress } from '@shared/utils/externalUrl'

import { loggerService } from '../core/logger'
import { openWebsite } from '../services/desktop/openOutside'
import { callingWindow } from '../services/windows/callingWindow'
import { isAllowedHtmlArtifactRequest } from './htmlArtifactRequests'

const logger = loggerService.withContext('GuestPages')

function openLink(url: string): void {
  if (!isWebAddress(url)) return // Other programs are nothing for a page that isn't ours.
  openWebsite(url).catch((error) => logger.warn('A link of a guest page could not be opened', error))
}

export const guestHandlers: HandlersOf<typeof guestRoutes> = {
  'guest.add': ({ html, hasNetwork, folder }, context) =>
    callingWindow(context).window.page.addGuest({
      html,
      folder,
      mayRequest: hasNetwork ? isAllowedHtmlArtifactRequest : undefined,
      onLink: openLink,
    }),
}

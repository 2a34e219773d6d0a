import type { HandlersOf } from '@shared/ipc/define'
import type { systemRoutes } from '@shared/ipc/system'

import { externalAppsService } from '../app/externalAppsService'
import { regionService } from '../network/regionService'
import { callingWindow } from '../windows/callingWindow'
import { openLocalPath, openWebsite } from './openOutside'
import { currentTheme } from './ThemeService'

export const systemHandlers: HandlersOf<typeof systemRoutes> = {
  'system.get_native_theme': currentTheme,
  'system.toggle_dev_tools': (_, context) => callingWindow(context).window.page.toggleDevTools(),
  'system.paste': (_, context) => callingWindow(context).window.page.paste(),
  'system.shell.open_path': openLocalPath,
  'system.shell.open_website': openWebsite,
  'system.get_ip_country': () => regionService.getCountry(),
  'system.detect_external_apps': () => externalAppsService.detectInstalledApps(),
}

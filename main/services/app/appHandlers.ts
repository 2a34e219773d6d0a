import { app } from '@runtime'

import type { appRoutes } from '@shared/ipc/app'
import type { HandlersOf } from '@shared/ipc/define'

import { application } from '../../core/application'
import { appService } from './appService'

export const appHandlers: HandlersOf<typeof appRoutes> = {
  'app.get_info': () => ({
    version: app.version,
    isPackaged: app.isPackaged,
    arch: process.arch,
    appDataPath: application.getPath('app.userdata'),
    installPath: application.getPath('app.install'),
    homePath: application.getPath('sys.home'),
    resourcesPath: application.getPath('app.root.resources'),
    notesPath: application.getPath('feature.notes.data'),
  }),
  'app.set_launch_on_boot': async (isEnabled) => {
    await appService.setAppLaunchOnBoot(isEnabled)
    await application.get('PreferenceService').set('app.launch_at_login', isEnabled)
  },
}

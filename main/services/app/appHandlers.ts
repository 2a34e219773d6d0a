import { app } from '@runtime'

import type { appRoutes } from '@shared/ipc/app'
import type { HandlersOf } from '@shared/ipc/define'

import { application } from '../core/application'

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
}

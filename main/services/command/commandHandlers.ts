import type { commandRoutes } from '@shared/ipc/command'
import type { HandlersOf } from '@shared/ipc/define'

import { application } from '../../core/application'
import { callingWindow } from '../windows/callingWindow'

export const commandHandlers: HandlersOf<typeof commandRoutes> = {
  'command.execute': (command, context) =>
    application.get('CommandService').execute(command, callingWindow(context).window),
  'command.set_recording': (isRecording, context) =>
    application.get('ShortcutService').setRecording(callingWindow(context).window, isRecording),
}

import { canWatchSelections } from '@runtime/desktop/selection'

import type { HandlersOf } from '@shared/ipc/define'
import type { selectionRoutes } from '@shared/ipc/selection'

import { application } from '../core/application'
import { callingWindow } from '../services/windows/callingWindow'

const service = () => application.get('SelectionService')

export const selectionHandlers: HandlersOf<typeof selectionRoutes> = {
  'selection.is_supported': () => canWatchSelections(),
  'selection.determine_toolbar_size': (size) => service().resizeToolbar(size),
  'selection.process_action': ({ actionId }) => service().processAction(actionId),
  'selection.get_text': () => service().getSelectedText(),
  'selection.pin_action_window': (on, context) => service().pinActionWindow(callingWindow(context), on),
}

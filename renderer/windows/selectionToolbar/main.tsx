import { openWindow } from '@renderer/shell/window/openWindow'

import { SelectionToolbarApp } from './SelectionToolbarApp'

await openWindow(<SelectionToolbarApp />, {
  preference: [
    'app.language',
    'ui.custom_css',
    'ui.theme_mode',
    'ui.theme_user.color_primary',
    'feature.selection.compact',
    'feature.selection.action_items',
  ],
})

import { openWindow } from '@renderer/shell/window/openWindow'
import { WindowShell } from '@renderer/shell/window/WindowShell'

import { SubWindow } from './SubWindow'

await openWindow(
  <WindowShell>
    <SubWindow />
  </WindowShell>,
  { preference: 'all' },
)

import { openWindow } from '@renderer/shell/window/openWindow'
import { WindowShell } from '@renderer/shell/window/WindowShell'

import { QuickAssistantWindow } from './QuickAssistantWindow'

await openWindow(
  <WindowShell>
    <QuickAssistantWindow />
  </WindowShell>,
  { preference: 'all' },
)

import { FreshContent } from '@renderer/shell/window/FreshContent'
import { openWindow } from '@renderer/shell/window/openWindow'
import { WindowShell } from '@renderer/shell/window/WindowShell'

import { SelectionActionApp } from './SelectionActionApp'

await openWindow(
  <WindowShell>
    <FreshContent>
      <SelectionActionApp />
    </FreshContent>
  </WindowShell>,
  { preference: 'all' },
)

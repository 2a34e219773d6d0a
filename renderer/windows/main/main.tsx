import { openWindow } from '@renderer/shell/window/openWindow'
import { WindowShell } from '@renderer/shell/window/WindowShell'

import { MainPage } from './MainPage'

await openWindow(
  <WindowShell>
    <MainPage />
  </WindowShell>,
  { preference: 'all' },
)

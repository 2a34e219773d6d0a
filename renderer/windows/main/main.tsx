import './pages'

import { openWindow } from '@renderer/shell/window/openWindow'
import { WindowShell } from '@renderer/shell/window/WindowShell'

import { MainApp } from './MainApp'

await openWindow(
  <WindowShell tabs={{}}>
    <MainApp />
  </WindowShell>,
  { preference: 'all' },
)

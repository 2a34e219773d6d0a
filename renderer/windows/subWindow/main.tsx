import '../main/pages'

import { openWindow } from '@renderer/shell/window/openWindow'
import { WindowShell } from '@renderer/shell/window/WindowShell'

import { SubWindow } from './SubWindow'

await openWindow(
  <WindowShell tabs={{ initialDefaultTab: null, includePinnedTabs: false }}>
    <SubWindow />
  </WindowShell>,
  { preference: 'all' },
)

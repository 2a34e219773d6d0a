import { openWindow } from '@renderer/shell/window/openWindow'

import { MainWindow } from './MainWindow'

await openWindow(<MainWindow />, { preference: 'all' })

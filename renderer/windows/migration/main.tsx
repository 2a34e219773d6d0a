import '@renderer/styles/index.css'

import { startEarlyWindow } from '@renderer/shell/window/earlyWindow'

import { MigrationApp } from './MigrationApp'
import { packs } from './texts'

await startEarlyWindow(MigrationApp, packs)

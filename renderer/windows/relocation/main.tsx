import '@renderer/styles/index.css'

import { startEarlyWindow } from '@renderer/shell/window/earlyWindow'

import { RelocationApp } from './RelocationApp'
import { packs } from './texts'

await startEarlyWindow(RelocationApp, packs)

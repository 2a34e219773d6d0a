import '../runtime/instance/earlyEnd.js'

import { enableCompileCache } from 'node:module'
import path from 'node:path'

// Plain JavaScript, so that the cache is on before the first TypeScript file: stripping its types takes longer
// than all the rest of this road.
enableCompileCache(path.join(import.meta.dirname, '../node_modules/.cache/node'))
await import('./start.ts')

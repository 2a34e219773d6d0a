import '../runtime/instance/earlyEnd.js'

import module from 'node:module'
import path from 'node:path'

// It comes with us, but not for every system: there the program runs on the Node.js that npm itself runs on.
const LOWEST_VERSION = 24
if (Number.parseInt(process.versions.node) < LOWEST_VERSION) {
  console.error(
    `Vorelith needs Node.js ${LOWEST_VERSION} or newer on this computer; this is ${process.version}.`,
  )
  process.exit(1)
}

// Plain JavaScript, so that the cache is on before the first TypeScript file: stripping its types takes longer
// than all the rest of this road.
module.enableCompileCache(path.join(import.meta.dirname, '../node_modules/.cache/node'))
await import('./start.ts')

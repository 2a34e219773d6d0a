import path from 'node:path'

import { collectServiceSettings } from '../../main/core/serviceSettings.ts'
import { putStarter, putTogether, readManifest } from './putTogether.ts'
import { SYSTEMS } from './systems.ts'

/** `npx node tools/package/install.ts FOLDER` installs what `npm run build` has built, without packing it. Linux only. */
const folder = path.resolve(process.argv[2]!)
const { version } = readManifest(path.resolve(import.meta.dirname, '../..'))
const system = SYSTEMS.find(({ platform, arch }) => platform === process.platform && arch === process.arch)
if (system?.platform !== 'linux') throw new Error('This system has a package of its own kind')
putTogether(system, path.join(folder, 'versions', version), { version, settings: collectServiceSettings() })
putStarter(folder, version)

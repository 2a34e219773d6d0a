import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { parseArgs } from 'node:util'

import { collectServiceSettings } from '../../main/core/serviceSettings.ts'
import { buildAll } from '../build.ts'
import { packArchive } from './archive.ts'
import { writeDownloadPage } from './downloadPage/writeDownloadPage.ts'
import { publicKeyOf, readSigningKey, writeFeeds } from './feed.ts'
import { packMacImage } from './macos.ts'
import { putStarter, putTogether, readManifest } from './putTogether.ts'
import { requirePrograms, runProgram } from './runProgram.ts'
import { signAll } from './sign.ts'
import { SYSTEMS } from './systems.ts'
import { packSetup } from './windows.ts'

/**
 * `npm run package` makes what people install, for all systems, and what tells installed programs of it. All of it lies
 * in `dist/packages` then, to be put on a web server as it is. `npm run package -- linux-x64` makes only some of it.
 */
const root = path.resolve(import.meta.dirname, '../..')
const out = path.join(root, 'dist/packages')
const work = path.join(root, 'dist/packing')

const { values: options, positionals: names } = parseArgs({
  allowPositionals: true,
  options: {
    /** Markdown for people; see `releaseNotes.ts` for notes in several languages. */
    notes: { type: 'string' },
  },
})
const systems = SYSTEMS.filter(({ name }) => names.length === 0 || names.includes(name))
const hasSystem = (platform: string) => systems.some((system) => system.platform === platform)
requirePrograms([
  'zstd',
  ...(hasSystem('win32') ? ['makensis'] : []),
  ...(hasSystem('win32') && process.env.WINDOWS_CERTIFICATE ? ['osslsigncode'] : []),
  ...(hasSystem('darwin') ? ['xorriso', 'clang', 'lld'] : []),
])

/** Where the packages will lie on the web, and the file with the key that signs for them. */
const { UPDATE_FEED: feed, UPDATE_KEY: keyFile } = process.env
const key = keyFile ? readSigningKey(keyFile) : undefined
const updates = feed && key ? { feed, publicKey: publicKeyOf(key) } : undefined
if (!updates) console.log('Without UPDATE_FEED and UPDATE_KEY these packages will not update themselves.')

const { version, productName } = readManifest(root)
const notes = options.notes ? readFileSync(options.notes, 'utf8') : undefined

runProgram(process.execPath, ['tools/checkTexts.ts', '--complete'], root)
await buildAll()
rmSync(out, { recursive: true, force: true })
mkdirSync(out, { recursive: true })
for (const system of systems) {
  console.log(`Packing ${productName} ${version} for ${system.name} …`)
  rmSync(work, { recursive: true, force: true })
  const folder = path.join(work, productName)
  const versionFolder = path.join(folder, 'versions', version)
  putTogether(system, versionFolder, { version, updates, settings: collectServiceSettings() })
  const archive = path.join(out, `${productName}-${version}-${system.name}.tar.zst`)
  if (system.platform === 'linux') putStarter(folder, version)
  if (system.platform === 'win32') signAll(versionFolder)
  packArchive(work, productName, archive)
  if (key) await writeFeeds({ version, system: system.name, archive, notes }, key)
  const nameOf = (ending: string) => path.join(out, `${productName}-${version}-${system.arch}${ending}`)
  if (system.platform === 'win32') await packSetup(folder, version, nameOf('-setup.exe'))
  if (system.platform === 'darwin') await packMacImage(versionFolder, version, system, nameOf('.dmg'))
}
rmSync(work, { recursive: true, force: true })
writeDownloadPage(out, { version, events: process.env.DOWNLOAD_EVENTS, hasUpdates: updates !== undefined })

import { chmodSync, cpSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { packDiskImage } from './diskImage.ts'
import { drawIcon } from './drawIcon.ts'
import { runProgram } from './runProgram.ts'
import { sealProgram } from './sealProgram.ts'
import type { System } from './systems.ts'

const starters = path.join(import.meta.dirname, 'starters/macos')
const NAME = 'Vorelith'
const ID = 'io.vorelith.Vorelith'
/** Of macOS, which the Node.js inside needs. */
const LOWEST_VERSION = '13.5'

/** The disk image with the program, and beside it the folder where people drop it. */
export async function packMacImage(
  versionFolder: string,
  version: string,
  { arch }: System,
  out: string,
): Promise<void> {
  const processor = arch === 'x64' ? 'x86_64' : arch
  const disk = path.join(path.dirname(versionFolder), 'disk')
  const contents = path.join(disk, 'Vorelith.app/Contents')
  mkdirSync(path.join(contents, 'MacOS'), { recursive: true })
  mkdirSync(path.join(contents, 'Resources'))
  writeFileSync(path.join(contents, 'Info.plist'), describe(version, processor))
  writeFileSync(path.join(contents, 'Resources/icon.icns'), await makeIcon())
  cpSync(path.join(starters, 'start.sh'), path.join(contents, 'Resources/start.sh'))
  renameSync(versionFolder, path.join(contents, 'Resources/program'))
  compileStarter(processor, path.join(contents, 'MacOS'))
  sealProgram(contents, NAME) // Nothing in it may change any more.
  symlinkSync('/Applications', path.join(disk, 'Applications'))

  const raw = `${disk}.raw`
  runProgram('xorriso', [
    '-as',
    'mkisofs',
    '-quiet',
    '-V',
    'Vorelith',
    '-hfsplus',
    '-D',
    '-R',
    '-o',
    raw,
    disk,
  ])
  packDiskImage(raw, out)
  rmSync(raw)
}

/** macOS starts no scripts. What stands for its own libraries here only names their functions. */
function compileStarter(processor: string, folder: string): void {
  const [object, program] = [path.join(folder, 'starter.o'), path.join(folder, ID)]
  const source = path.join(starters, 'starter.c')
  const target = `--target=${processor}-apple-macos${LOWEST_VERSION}`
  runProgram('clang', [target, '-Os', '-fno-stack-protector', '-c', source, '-o', object])
  const libraries = ['libSystem', 'libobjc', 'AppKit'].map((name) => path.join(starters, `${name}.tbd`))
  const options = `-flavor darwin -arch ${processor} -platform_version macos ${LOWEST_VERSION} 15.0 -adhoc_codesign`
  // The linker takes the name of the file for its signature.
  runProgram('lld', [...options.split(' '), '-o', program, object, ...libraries])
  rmSync(object)
  renameSync(program, path.join(folder, NAME))
  chmodSync(path.join(folder, NAME), 0o755)
}

/** The browser has the icon in the Dock. Without the last texts macOS refuses in silence what agents' commands ask for. */
const describe = (version: string, processor: string): string => `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
  <key>CFBundleName</key><string>${NAME}</string>
  <key>CFBundleIdentifier</key><string>${ID}</string>
  <key>CFBundlePackageType</key><string>APPL</string>
  <key>CFBundleExecutable</key><string>${NAME}</string>
  <key>CFBundleIconFile</key><string>icon</string>
  <key>CFBundleShortVersionString</key><string>${version}</string>
  <key>CFBundleVersion</key><string>${version}</string>
  <key>CFBundleURLTypes</key><array><dict>
    <key>CFBundleURLName</key><string>${NAME}</string>
    <key>CFBundleURLSchemes</key><array><string>zentristudio</string></array>
  </dict></array>
  <key>LSArchitecturePriority</key><array><string>${processor}</string></array>
  <key>LSMinimumSystemVersion</key><string>${LOWEST_VERSION}</string>
  <key>LSUIElement</key><true/>
  <key>NSHighResolutionCapable</key><true/>
  <key>NSLocalNetworkUsageDescription</key>
  <string>Vorelith talks to model servers and devices in your network.</string>
  <key>NSMicrophoneUsageDescription</key><string>A command of an agent asks for the microphone.</string>
  <key>NSCameraUsageDescription</key><string>A command of an agent asks for the camera.</string>
  <key>NSAppleEventsUsageDescription</key><string>A command of an agent asks to control another program.</string>
</dict></plist>
`

/** Pictures of 128 and of 1024 pixels, wrapped as they are. */
async function makeIcon(): Promise<Buffer> {
  const parts = [chunk('ic07', await drawIcon(128)), chunk('ic10', await drawIcon(1024))]
  return chunk('icns', Buffer.concat(parts))
}

function chunk(name: string, content: Buffer): Buffer {
  const header = Buffer.alloc(8)
  header.write(name, 'latin1')
  header.writeUInt32BE(header.length + content.length, 4)
  return Buffer.concat([header, content])
}

import { cpSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { packDiskImage } from './diskImage.ts'
import { runProgram } from './runProgram.ts'

const root = path.resolve(import.meta.dirname, '../..')

/** The disk image with the program, and beside it the folder where people drop it. */
export function packMacImage(versionFolder: string, version: string, out: string): void {
  const disk = path.join(path.dirname(versionFolder), 'disk')
  const contents = path.join(disk, 'Vorelith.app/Contents')
  mkdirSync(path.join(contents, 'MacOS'), { recursive: true })
  mkdirSync(path.join(contents, 'Resources'))
  writeFileSync(path.join(contents, 'Info.plist'), describe(version))
  writeFileSync(
    path.join(contents, 'Resources/icon.icns'),
    toIcon(readFileSync(path.join(root, 'resources/icon.png'))),
  )
  cpSync(path.join(import.meta.dirname, 'starters/Vorelith.app.sh'), path.join(contents, 'MacOS/Vorelith'))
  runProgram('chmod', ['755', path.join(contents, 'MacOS/Vorelith')])
  renameSync(versionFolder, path.join(contents, 'Resources/program'))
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

/** The browser has the icon in the Dock. */
const describe = (version: string): string => `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
  <key>CFBundleName</key><string>Vorelith</string>
  <key>CFBundleIdentifier</key><string>io.vorelith.Vorelith</string>
  <key>CFBundlePackageType</key><string>APPL</string>
  <key>CFBundleExecutable</key><string>Vorelith</string>
  <key>CFBundleIconFile</key><string>icon</string>
  <key>CFBundleShortVersionString</key><string>${version}</string>
  <key>CFBundleVersion</key><string>${version}</string>
  <key>LSUIElement</key><true/>
  <key>NSHighResolutionCapable</key><true/>
</dict></plist>
`

/** One picture of 128 pixels, wrapped as it is. */
function toIcon(picture: Buffer): Buffer {
  const part = chunk('ic07', picture)
  return chunk('icns', part)
}

function chunk(name: string, content: Buffer): Buffer {
  const header = Buffer.alloc(8)
  header.write(name, 'latin1')
  header.writeUInt32BE(header.length + content.length, 4)
  return Buffer.concat([header, content])
}

import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { runProgram } from './runProgram.ts'
import { isSigning, signProgram } from './sign.ts'

const scripts = path.join(import.meta.dirname, 'starters')
const root = path.resolve(import.meta.dirname, '../..')

/** The setup program of a folder with `versions`; it gets its starter here. */
export function packSetup(folder: string, version: string, out: string): void {
  const icon = path.join(path.dirname(folder), 'icon.ico')
  writeIcon(icon)
  const starter = path.join(folder, 'Vorelith.exe')
  runProgram('makensis', ['-V2', `-DOUT=${starter}`, `-DICON=${icon}`, path.join(scripts, 'starter.nsi')])
  signProgram(starter)
  const settings = {
    OUT: out,
    ICON: icon,
    VERSION: version,
    FOLDER: folder,
    // The uninstaller is made while the setup is.
    ...(isSigning && { SIGN: `"${process.execPath}" "${path.join(import.meta.dirname, 'sign.ts')}"` }),
  }
  const defines = Object.entries(settings).map(([name, value]) => `-D${name}=${value}`)
  runProgram('makensis', ['-V2', ...defines, path.join(scripts, 'setup.nsi')])
  signProgram(out)
}

/** One picture of at most 256 pixels, wrapped as it is. */
function writeIcon(file: string): void {
  const picture = readFileSync(path.join(root, 'resources/icon.png'))
  const [width, height] = [picture.readUInt32BE(16), picture.readUInt32BE(20)]
  if (width > 256 || height > 256) throw new Error('resources/icon.png is too large for an icon of Windows')
  const header = Buffer.alloc(22)
  header.writeUInt16LE(1, 2)
  header.writeUInt16LE(1, 4)
  header.writeUInt8(width % 256, 6)
  header.writeUInt8(height % 256, 7)
  header.writeUInt16LE(1, 10)
  header.writeUInt16LE(32, 12)
  header.writeUInt32LE(picture.length, 14)
  header.writeUInt32LE(header.length, 18)
  writeFileSync(file, Buffer.concat([header, picture]))
}

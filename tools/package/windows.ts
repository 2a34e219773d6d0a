import { writeFileSync } from 'node:fs'
import path from 'node:path'

import { drawIcon } from './drawIcon.ts'
import { runProgram } from './runProgram.ts'
import { isSigning, signProgram } from './sign.ts'

const scripts = path.join(import.meta.dirname, 'starters')

/** The setup program of a folder with `versions`; it gets its starter here. */
export async function packSetup(folder: string, version: string, out: string): Promise<void> {
  const icon = path.join(path.dirname(folder), 'icon.ico')
  await writeIcon(icon)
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

/** One picture, wrapped as it is. */
async function writeIcon(file: string): Promise<void> {
  const picture = await drawIcon(256)
  const header = Buffer.alloc(22)
  header.writeUInt16LE(1, 2)
  header.writeUInt16LE(1, 4)
  // Zeros as width and height stand for 256 pixels.
  header.writeUInt16LE(1, 10)
  header.writeUInt16LE(32, 12)
  header.writeUInt32LE(picture.length, 14)
  header.writeUInt32LE(header.length, 18)
  writeFileSync(file, Buffer.concat([header, picture]))
}

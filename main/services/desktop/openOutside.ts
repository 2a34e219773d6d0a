import fs from 'node:fs/promises'
import path from 'node:path'

import { desktop } from '@runtime'

import { fileErrorCodes } from '@shared/data/file'
import { IpcError } from '@shared/ipc/IpcError'
import { whyUnsafeExternalUrl } from '@shared/utils/externalUrl'

import { isWin } from '../../core/platform'

/** Opens an address with the system's default program, unless its scheme could start a local one. */
export async function openWebsite(url: string): Promise<void> {
  const refusal = whyUnsafeExternalUrl(url)
  if (refusal) throw new Error(refusal)
  await desktop.openExternal(url)
}

/** Opens a file or folder with its default program, unless that would run the file. */
export async function openLocalPath(file: string): Promise<void> {
  if (await runsWhenOpened(file)) {
    throw new IpcError(
      fileErrorCodes.OPEN_BLOCKED_UNSAFE_TYPE,
      `Opening this file would run it: ${path.basename(file)}`,
    )
  }
  await desktop.openPath(file)
}

const PROGRAMS = new Set(
  (
    '.exe .msi .msp .msix .appx .appinstaller .bat .cmd .com .scr .pif .ps1 .vbs .vbe .js .jse .ws .wsf .wsh .hta ' +
    '.lnk .url .scf .reg .jar .cpl .msc .chm .application .appref-ms .settingcontent-ms .library-ms .diagcab .wsb ' +
    '.app .command .tool .terminal .workflow .fileloc .inetloc .sh .desktop .appimage .deb .rpm .dmg .pkg .mpkg'
  ).split(' '),
)

async function runsWhenOpened(file: string): Promise<boolean> {
  // Behind a colon Windows keeps more files in a file, and any of them may be a program.
  if (isWin && path.basename(file).includes(':')) return true
  // There dots and blanks at the end of a name don't count.
  const extension = path.extname(file.replace(/[. ]+$/, '')).toLowerCase()
  if (PROGRAMS.has(extension)) return true
  if (extension || isWin) return false
  // With an extension the execute bit says little: on foreign disks every file has it.
  const stats = await fs.stat(file)
  return stats.isFile() && (stats.mode & 0o111) !== 0
}

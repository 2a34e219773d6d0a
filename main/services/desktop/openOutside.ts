import fs from 'node:fs/promises'
import path from 'node:path'

import { desktop } from '@runtime'

import { IpcError } from '@shared/ipc/IpcError'
import { FILE_OPEN_BLOCKED_UNSAFE_TYPE } from '@shared/ipc/system'
import { whyUnsafeExternalUrl } from '@shared/utils/externalUrl'

export const isWebAddress = (url: string): boolean => /^https?:/i.test(url) && URL.canParse(url)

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
      FILE_OPEN_BLOCKED_UNSAFE_TYPE,
      `Opening this file would run it: ${path.basename(file)}`,
    )
  }
  await desktop.openPath(file)
}

const PROGRAMS = new Set(
  (
    '.exe .msi .bat .cmd .com .scr .pif .ps1 .vbs .js .jse .wsf .hta .lnk .reg .jar ' +
    '.app .command .sh .desktop .appimage .deb .rpm .dmg .pkg'
  ).split(' '),
)

async function runsWhenOpened(file: string): Promise<boolean> {
  // Windows ignores dots and blanks at the end of a name.
  const extension = path.extname(file.replace(/[. ]+$/, '')).toLowerCase()
  if (PROGRAMS.has(extension)) return true
  if (extension || process.platform === 'win32') return false
  // With an extension the execute bit says little: on foreign disks every file has it.
  const stats = await fs.stat(file)
  return stats.isFile() && (stats.mode & 0o111) !== 0
}

import { mkdir, realpath } from 'node:fs/promises'

import { askProgram } from '@runtime/desktop/askProgram'
import { windowsProgram } from '@runtime/desktop/windowsProgram'

import { loggerService } from '../../../core/logger'
import { isWin } from '../../../core/platform'

const logger = loggerService.withContext('UserDataRelocation')

const SYSTEM = 'S-1-5-18'
const ADMINISTRATORS = 'S-1-5-32-544'

/** A new folder that other people who use the computer can't look into. */
export async function makePrivateFolder(folder: string): Promise<void> {
  await mkdir(folder, { mode: 0o700 })
  if (!isWin) return
  // Windows knows no modes: a folder is as open as the one around it, and on a second disk that is open to all.
  try {
    // Servers know their users by other numbers, and might let nobody in.
    if ((await realpath(folder)).startsWith('\\\\')) return
    const answer = await askProgram(windowsProgram('whoami.exe'), ['/user', '/fo', 'csv', '/nh'])
    const user = /"(S-1-[\d-]+)"/.exec(answer)?.[1]
    if (!user) throw new Error('Windows does not say who the user is')
    const rights = [user, SYSTEM, ADMINISTRATORS].map((id) => `*${id}:(OI)(CI)F`)
    await askProgram(windowsProgram('icacls.exe'), [folder, '/inheritance:r', '/grant:r', ...rights])
  } catch (error) {
    // Such as a disk that knows no rights at all.
    logger.warn('Other users of the computer may be able to read the new folder', { folder }, error)
  }
}

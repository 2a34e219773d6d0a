import { realpathSync } from 'node:fs'

import { application } from '../../core/application'
import { parseCommandLine } from '../../core/commandLine'
import { isPackaged } from '../../core/platform'

/** The folder of the user data; the same text for the same folder at every start. */
export function canonicalUserData(): string {
  const folder = application.getPath('app.userdata')
  try {
    return realpathSync.native(folder)
  } catch {
    return folder // Windows can't say it for some disks, such as those in memory or in an encrypted file.
  }
}

/**
 * Whether this run uses the user data of the installation. A development run and one that was given its folder have
 * their own: the boot configuration doesn't name it, and what it says of the others is none of their business.
 */
export const usesInstalledData = (): boolean =>
  isPackaged && parseCommandLine(process.argv.slice(2)).userDataDir === undefined

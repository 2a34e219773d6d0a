import os from 'node:os'
import path from 'node:path'

import { isMac } from '../platform'
import { PROGRAM_ROOT, readManifest } from '../program'

/**
 * Path of the starter, the program that runs the current version of the installation; undefined when this one runs from
 * a checkout.
 *
 * Every version lies in a folder of its own, `versions/2.1.0`, with all that it needs. The file `current` beside them
 * names one, and the starter runs it. To install, to update and to go back is to change that line.
 */
export const STARTER = process.env.VORELITH_STARTER
// Not passed on, because child processes may be other copies of this program.
delete process.env.VORELITH_STARTER

/** What users see as the installation: its folder, on a Mac the app. */
export const INSTALL_FOLDER = STARTER ? path.resolve(STARTER, isMac ? '../../..' : '..') : PROGRAM_ROOT

/** The folder with `versions` and `current`. On a Mac the app itself must not change, so its updates lie elsewhere. */
export const UPDATES_FOLDER = isMac
  ? path.join(os.homedir(), 'Library/Application Support/Vorelith')
  : INSTALL_FOLDER

/**
 * Content of the file `current` that selects this version. On a Mac it also contains the version of the app itself at
 * that time: if the user has replaced the app since, its own version is used.
 */
export function describeCurrent(version: string): string {
  if (!isMac) return `${version}\n`
  return `${version}\n${readManifest(path.join(INSTALL_FOLDER, 'Contents/Resources/program')).version}\n`
}

import os from 'node:os'
import path from 'node:path'

import { isMac } from '../platform'
import { PROGRAM_ROOT, readManifest } from '../program'

/**
 * What starts the installed program, whatever version it has by then; nothing where it runs from a checkout.
 *
 * Every version lies in a folder of its own, `versions/2.1.0`, with all that it needs. The file `current` beside them
 * names one, and the starter runs it. To install, to update and to go back is to change that line.
 */
export const STARTER = process.env.VORELITH_STARTER
// The programs that we start may be other copies of this one.
delete process.env.VORELITH_STARTER

/** What people see of the installation. */
export const INSTALL_FOLDER = STARTER ? path.resolve(STARTER, isMac ? '../../..' : '..') : PROGRAM_ROOT

/** The folder with `versions` and `current`. A Mac's program is sealed, so its updates lie elsewhere. */
export const UPDATES_FOLDER = isMac
  ? path.join(os.homedir(), 'Library/Application Support/Vorelith')
  : INSTALL_FOLDER

/**
 * What `current` says when this version is to be used. A Mac's starter also wants to know which version the program
 * itself held by then: when people have replaced it since, theirs counts.
 */
export function describeCurrent(version: string): string {
  if (!isMac) return `${version}\n`
  return `${version}\n${readManifest(path.join(INSTALL_FOLDER, 'Contents/Resources/program')).version}\n`
}

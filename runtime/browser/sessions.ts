import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { reportError } from '../errors'

/** Where browsers do it: since 156 in a second place, sealed with a password that every one of them has. */
const PLACES = ['Sessions', 'Sessions_Encrypted']

/**
 * A browser writes down what stands in the fields of its pages, keys in the clear among it, to open them again after a
 * crash. Our windows are opened by us; where a file has the place of its folder, it writes nothing. All of its folders
 * need one: while only some can be written to, it begins them anew every few seconds.
 */
export function keepNoSessions(profile: string): void {
  const folder = path.join(profile, 'Default')
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const entries = readdirSync(folder, { withFileTypes: true })
    // A newer browser may have found itself another place.
    const found = entries.filter(({ name }) => name.startsWith(PLACES[0]!)).map(({ name }) => name)
    for (const name of new Set([...PLACES, ...found])) {
      if (entries.some((entry) => entry.name === name && entry.isFile())) continue
      rmSync(path.join(folder, name), { recursive: true, force: true })
      writeFileSync(path.join(folder, name), '')
    }
  } catch (error) {
    reportError(error, 'keeping the browser from writing down its pages') // It starts all the same.
  }
}

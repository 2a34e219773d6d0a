import { mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { reportError } from '../errors'

/**
 * A browser writes down what stands in the fields of its pages, keys in the clear among it, to open them again after a
 * crash. Our windows are opened by us; where a file has the place of its folder, it writes nothing.
 */
export function keepNoSessions(profile: string): void {
  const place = path.join(profile, 'Default', 'Sessions')
  try {
    if (statSync(place, { throwIfNoEntry: false })?.isFile()) return
    rmSync(place, { recursive: true, force: true })
    mkdirSync(path.dirname(place), { recursive: true, mode: 0o700 })
    writeFileSync(place, '')
  } catch (error) {
    reportError(error, 'keeping the browser from writing down its pages') // It starts all the same.
  }
}

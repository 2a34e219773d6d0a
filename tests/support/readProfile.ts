import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** All bytes in the files of a profile, to look for what must not stand there. */
export const readProfile = (folder: string): string =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1'))
    .join()

import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** All bytes in the files of a profile, to look for what must not stand there. */
export const readProfile = (folder: string): string =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readIfThere(join(entry.parentPath, entry.name)))
    .join()

/** The browser still tidies up when the program has ended. */
function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'latin1')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}

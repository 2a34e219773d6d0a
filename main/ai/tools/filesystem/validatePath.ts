import path from 'node:path'

import { expandHome, isPathInside } from '../../../core/fs'
import { refusePrivateFiles } from '../../../files/pageAccess'
import { nearestExistingRealPath } from '../../../files/pathGuards'

/**
 * The real path of what a model names, which must lie below the root, also through links. What isn't there yet is judged
 * by the folder in which it would be.
 */
export async function validatePath(requested: string, root = process.cwd()): Promise<string> {
  const base = expandHome(root)
  const resolved = await nearestExistingRealPath(path.resolve(base, expandHome(requested)))
  if (!isPathInside(resolved, await nearestExistingRealPath(base)))
    throw new Error(`Access denied: Path is outside the configured workspace root: ${requested}`)
  // The root may be the person's home, with the program's own keys somewhere below it.
  await refusePrivateFiles(resolved)
  return resolved
}

/** The thing itself, where it is a link: for whoever removes it. */
export async function validateEntryPath(requested: string, root: string): Promise<string> {
  const target = path.resolve(expandHome(root), expandHome(requested))
  const folder = await validatePath(path.dirname(target), root).catch(() => undefined)
  if (folder && target !== path.resolve(expandHome(root))) return path.join(folder, path.basename(target))
  throw new Error(`Access denied: Path is outside the configured workspace root: ${requested}`)
}

import path from 'node:path'

import { isPathInside } from '../../../core/fs'
import { loggerService } from '../../../core/logger'

import { realpathOrSelf } from './places'

const logger = loggerService.withContext('UserDataRelocation')

interface FoundLink {
  /** Where the link lies. */
  source: string
  /** What it says. */
  linkTarget: string
  isJunction: boolean
}

/**
 * What the copy of a link must say. `sourceRoot` and `targetRoot` are the real paths of the old and the new folder.
 * A link into the data leads to their copy, one that leads elsewhere still leads there.
 */
export async function rewriteSymlinkTarget(
  { source, linkTarget, isJunction }: FoundLink,
  sourceRoot: string,
  targetRoot: string,
): Promise<string> {
  const isRelative = !path.isAbsolute(linkTarget)
  const destination = path.resolve(path.dirname(source), linkTarget)
  // A relative link is right in the copy as long as its way doesn't leave the data.
  if (isRelative && isPathInside(destination, sourceRoot)) return linkTarget

  const inside = [destination, await realpathOrSelf(destination)].find((place) =>
    isPathInside(place, sourceRoot),
  )
  if (inside === undefined) return isRelative || isJunction ? destination : linkTarget
  const rewritten = path.join(targetRoot, path.relative(sourceRoot, inside))
  logger.debug('Rewriting internal symlink during userData relocation', { source, linkTarget, rewritten })
  return rewritten
}

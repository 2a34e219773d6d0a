import { lstat, realpath, stat } from 'node:fs/promises'
import path from 'node:path'

/** The path itself when something is there, else the nearest folder above that exists; undefined without any. */
export async function nearestExisting(target: string): Promise<string | undefined> {
  try {
    await lstat(target)
    return target
  } catch {
    // Missing, or out of sight behind a folder that nobody may enter.
    const parent = path.dirname(target)
    return parent === target ? undefined : nearestExisting(parent)
  }
}

/**
 * Where a path leads once links are followed, also when its last parts don't exist yet. The same text for the same
 * folder at every start.
 */
export async function canonicalPath(target: string): Promise<string> {
  const existing = await nearestExisting(target)
  if (existing === undefined) return path.resolve(target)
  return path.join(await realpathOrSelf(existing), path.relative(existing, target))
}

/** What leads nowhere, or in circles, stands for itself. */
export async function realpathOrSelf(existing: string): Promise<string> {
  try {
    return await realpath(existing)
  } catch {
    return existing
  }
}

type Relation = 'apart' | 'same' | 'inside' | 'contains'

/**
 * How the target lies to the source. Told by the folders themselves, not by their names: those differ by letter
 * case, by links and by the ways in which a disk is mounted, and still name one folder.
 */
export async function relationOf(target: string, source: string): Promise<Relation> {
  const [aboveTarget, aboveSource] = await Promise.all([target, source].map(identitiesUpwards))
  const sourceItself = aboveSource!.get(source)
  const targetItself = aboveTarget!.get(target)
  if (targetItself !== undefined && targetItself === sourceItself) return 'same'
  if ([...aboveTarget!.values()].includes(sourceItself!)) return 'inside'
  if (targetItself !== undefined && [...aboveSource!.values()].includes(targetItself)) return 'contains'
  return 'apart'
}

/** The identities of the folder and of all above it, as far as they exist. */
async function identitiesUpwards(canonical: string): Promise<Map<string, string>> {
  const identities = new Map<string, string>()
  for (let folder = canonical; ; folder = path.dirname(folder)) {
    try {
      const { dev, ino } = await stat(folder, { bigint: true })
      // Some network disks number nothing.
      identities.set(folder, ino === 0n ? folder : `${dev}:${ino}`)
    } catch {
      // Not there yet.
    }
    if (folder === path.dirname(folder)) return identities
  }
}

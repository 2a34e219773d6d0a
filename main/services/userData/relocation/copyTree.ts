import { constants, type Dirent, type Stats } from 'node:fs'
import { chmod, lstat, mkdir, open, readdir, readlink, stat, symlink, utimes } from 'node:fs/promises'
import path from 'node:path'

import { fsyncDirectoryOf } from '../../../core/atomicFiles/atomicWrite'
import { untilFree } from '../../../core/atomicFiles/heldFiles'
import { isNodeError } from '../../../core/fs'
import { loggerService } from '../../../core/logger'
import { isWin } from '../../../core/platform'
import { isMark } from './artifacts'
import { rewriteSymlinkTarget } from './links'

const logger = loggerService.withContext('UserDataRelocation')

/** Enough to keep a disk busy with small files; more only queue for the same threads. */
const WORKERS = 8
const PIECE_BYTES = 1024 * 1024
const SYNC_BYTES = 32 * PIECE_BYTES

/** The bytes of all files below the folder. What vanishes meanwhile counts nothing. */
export async function measureTree(folder: string): Promise<number> {
  let total = 0
  await inParallel(walk(folder, await readdir(folder, { withFileTypes: true })), async (entry) => {
    const stats = await lstatIfThere(pathOf(entry))
    if (stats?.isFile()) total += stats.size
  })
  return total
}

interface TreeCopy {
  /** Both are real paths. */
  source: string
  /** Exists already. */
  destination: string
  /** Where the destination will be in the end. */
  finalPlace: string
  onBytes(count: number): void
}

/**
 * Copies everything below a folder: content, times, permissions, links. It is on the disk when this resolves, and
 * nobody is still writing when it fails.
 */
export async function copyTree({ source, destination, finalPlace, onBytes }: TreeCopy): Promise<void> {
  const folders = [source]
  const placeOf = (original: string) => path.join(destination, path.relative(source, original))
  const enter = async (folder: string) => {
    await mkdir(placeOf(folder), { mode: 0o700 })
    folders.push(folder)
  }
  const top = (await readdir(source, { withFileTypes: true })).filter((entry) => !isMark(entry.name))
  await inParallel(walk(source, top, enter), async (entry) => {
    const original = pathOf(entry)
    if (isLock(path.relative(source, original))) return
    const stats = await lstatIfThere(original)
    if (stats?.isSymbolicLink()) await copyLink(original, placeOf(original), source, finalPlace)
    else if (stats?.isFile()) await copyFile(original, placeOf(original), stats, onBytes)
  })
  // Only now: a folder's time changes with its content, and some folders let nothing in once they are as they were.
  // Fails when one is gone: then so is the disk it was on, and what seemed to vanish from it is missing in the copy.
  await inParallel(folders.values(), async (folder) => {
    const copy = placeOf(folder)
    await fsyncDirectoryOf(path.join(copy, 'what it holds'))
    await keepLooks(copy, await stat(folder))
  })
}

/** Says that a running program or browser uses the folder, which nobody does with the copy. */
const isLock = (relative: string): boolean =>
  /^(Browser[/\\])?(Singleton(Lock|Socket|Cookie)|lockfile)$/.test(relative)

async function copyFile(from: string, to: string, stats: Stats, onBytes: TreeCopy['onBytes']): Promise<void> {
  await using source = await untilFree(() => open(from, 'r'))
  // Never over another file: on disks that ignore letter case, two names may have become one.
  await using copy = await open(to, 'wx', 0o600)
  const piece = Buffer.allocUnsafe(Math.min(PIECE_BYTES, Math.max(stats.size, 1)))
  for (let waiting = 0; ;) {
    const { bytesRead } = await source.read(piece, 0, piece.length)
    if (bytesRead === 0) break
    await copy.writeFile(piece.subarray(0, bytesRead))
    waiting += bytesRead
    // Else the system takes in whole files at once, and the bar stands at its end for minutes.
    if (waiting >= SYNC_BYTES) {
      await copy.datasync()
      waiting = 0
    }
    onBytes(bytesRead)
  }
  await copy.sync()
  await keepLooks(to, stats)
}

async function copyLink(from: string, to: string, sourceRoot: string, finalPlace: string): Promise<void> {
  const linkTarget = await readlink(from)
  const target = isWin ? await stat(from).catch(() => undefined) : undefined
  const make = async (linkTarget: string, kind: 'junction' | 'dir' | 'file') => {
    const link = { source: from, linkTarget, isJunction: kind === 'junction' }
    await symlink(await rewriteSymlinkTarget(link, sourceRoot, finalPlace), to, kind)
  }
  try {
    const folderKind = path.isAbsolute(linkTarget) ? 'junction' : 'dir'
    await make(linkTarget, target?.isDirectory() ? folderKind : 'file')
  } catch (error) {
    if (!isWin || !isNodeError(error, 'EPERM')) throw error
    // Windows lets most people make no links but junctions, which lead to folders alone.
    if (target?.isDirectory()) await make(path.resolve(path.dirname(from), linkTarget), 'junction')
    else if (target) await copyFile(from, to, target, () => {})
    else logger.warn('A link that leads nowhere cannot be copied and is left out', { from, linkTarget })
  }
}

async function keepLooks(copy: string, { mode, atime, mtime }: Stats): Promise<void> {
  try {
    await utimes(copy, atime, mtime)
    await chmod(copy, mode & (constants.S_IRWXU | constants.S_IRWXG | constants.S_IRWXO))
  } catch (error) {
    // Disks made for other systems know neither; what counts is the content.
    logger.debug('The copy has other times or permissions', { copy }, error)
  }
}

// ---- walking ------------------------------------------------------------------------------------------------

const pathOf = (entry: Dirent): string => path.join(entry.parentPath, entry.name)

/** All below a folder but the folders; `enter` hears of each of these before what it holds. */
async function* walk(
  folder: string,
  entries: Dirent[],
  enter?: (folder: string) => Promise<void>,
): AsyncGenerator<Dirent> {
  for (const entry of entries) {
    if (!(await isFolder(entry))) {
      yield entry
      continue
    }
    const inner = path.join(folder, entry.name)
    const content = await ifThere(readdir(inner, { withFileTypes: true }))
    if (!content) continue
    await enter?.(inner)
    yield* walk(inner, content, enter)
  }
}

/** Windows lists what lies in a cloud folder as links, and only a look at each tells what it is. */
async function isFolder(entry: Dirent): Promise<boolean> {
  if (!entry.isSymbolicLink()) return entry.isDirectory()
  return (await lstatIfThere(pathOf(entry)))?.isDirectory() ?? false
}

/** The first failure ends the work for all, and is passed on when nobody is at it any more. */
async function inParallel<Item>(
  items: AsyncGenerator<Item> | IterableIterator<Item>,
  work: (item: Item) => Promise<void>,
): Promise<void> {
  const takeTurns = async () => {
    for await (const item of items) await work(item)
  }
  const outcomes = await Promise.allSettled(Array.from({ length: WORKERS }, takeTurns))
  const failure = outcomes.find((outcome) => outcome.status === 'rejected')
  if (failure) throw failure.reason
}

const lstatIfThere = (place: string): Promise<Stats | undefined> => ifThere(lstat(place))

async function ifThere<Result>(looking: Promise<Result>): Promise<Result | undefined> {
  try {
    return await looking
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return undefined
    throw error
  }
}

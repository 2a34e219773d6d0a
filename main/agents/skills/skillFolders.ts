import { createHash } from 'node:crypto'
import { createReadStream, type Dirent } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { isPathInside } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { isMissing } from '../../files/pathGuards'

/** Work on whole folders that came from elsewhere. Links in them are left out: they may lead anywhere. */

const logger = loggerService.withContext('SkillFolders')

const MAX_DEPTH = 20

/** The file that makes a folder a skill. The second spelling is taken where the first is absent. */
export const DESCRIPTOR = 'SKILL.md'
const DESCRIPTORS = [DESCRIPTOR, 'skill.md']

/** The path of the descriptor, when the folder has one. */
export async function findDescriptor(folder: string): Promise<string | undefined> {
  for (const name of DESCRIPTORS) {
    const file = path.join(folder, name)
    if (await isRegularFile(file)) return file
  }
  return undefined
}

export async function isRegularFile(file: string): Promise<boolean> {
  try {
    return (await fs.stat(file)).isFile()
  } catch (error) {
    if (isMissing(error)) return false
    throw error
  }
}

interface Guard {
  /** Nothing outside it is touched. */
  allowedBasePath?: string
}

export async function copyDirectoryRecursive(
  source: string,
  destination: string,
  { allowedBasePath }: Guard = {},
): Promise<void> {
  assertAllowed(destination, allowedBasePath)
  if (!(await fs.lstat(source)).isDirectory()) throw new Error(`Source is not a directory: ${source}`)
  await fs.mkdir(destination, { recursive: true })
  for await (const { entry, relativePath } of walk(source)) {
    const target = path.join(destination, relativePath)
    if (entry.isDirectory()) await fs.mkdir(target, { recursive: true })
    else await copyFile(path.join(source, relativePath), target)
  }
}

async function copyFile(from: string, to: string): Promise<void> {
  try {
    await fs.copyFile(from, to)
    await fs.chmod(to, (await fs.stat(from)).mode)
  } catch (error) {
    if (!isMissing(error)) throw error
    logger.debug('File disappeared during copy', { from })
  }
}

/** False when there was nothing. */
export async function deleteDirectoryRecursive(
  folder: string,
  { allowedBasePath }: Guard = {},
): Promise<boolean> {
  assertAllowed(folder, allowedBasePath)
  try {
    if (!(await fs.lstat(folder)).isDirectory()) throw new Error(`Path is not a directory: ${folder}`)
  } catch (error) {
    if (isMissing(error)) return false
    throw error
  }
  await fs.rm(folder, { recursive: true, force: true, maxRetries: 3 })
  return true
}

/** In bytes. */
export async function getDirectorySize(folder: string): Promise<number> {
  let size = 0
  for await (const { entry, relativePath } of walk(folder)) {
    if (entry.isFile()) size += (await fs.stat(path.join(folder, relativePath))).size
  }
  return size
}

function assertAllowed(folder: string, base: string | undefined): void {
  if (!path.isAbsolute(folder)) throw new Error(`Directory path must be absolute: ${folder}`)
  if (base && !isPathInside(folder, base)) throw new Error(`Path is outside allowed directory: ${folder}`)
}

/** The same for the same names and contents, on every system. */
export async function computeDirectoryHash(
  folder: string,
  { ignoredRelativePaths = [] }: { ignoredRelativePaths?: readonly string[] } = {},
): Promise<string> {
  if (!(await findDescriptor(folder))) throw new Error(`SKILL.md not found in ${folder}`)
  const hash = createHash('sha256')
  for await (const { entry, relativePath } of walk(folder, ignoredRelativePaths)) {
    const file = path.join(folder, relativePath)
    const name = `${Buffer.byteLength(relativePath)}:${relativePath}`
    if (entry.isDirectory()) hash.update(`D:${name}`)
    else {
      hash.update(`F:${name}:${(await fs.stat(file)).size}:`)
      for await (const chunk of createReadStream(file)) hash.update(chunk as Buffer)
    }
  }
  return hash.digest('hex')
}

interface Found {
  entry: Dirent
  /** With "/" on every system. */
  relativePath: string
}

async function* walk(
  root: string,
  ignored: readonly string[] = [],
  below = '',
  depth = 0,
): AsyncGenerator<Found> {
  if (depth > MAX_DEPTH) throw new Error(`Maximum recursion depth exceeded: ${MAX_DEPTH}`)
  const entries = await fs.readdir(path.join(root, below), { withFileTypes: true })
  for (const entry of entries.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
    const relativePath = below + entry.name
    if (ignored.includes(relativePath) || !(entry.isDirectory() || entry.isFile())) continue
    yield { entry, relativePath }
    if (entry.isDirectory()) yield* walk(root, ignored, `${relativePath}/`, depth + 1)
  }
}

/** Every skill at or below a folder. Inside a skill no others are looked for. */
export async function findAllSkillDirectories(folder: string, maxDepth = 10): Promise<string[]> {
  if (maxDepth < 0) return []
  try {
    if (await findDescriptor(folder)) return [folder]
    const found: string[] = []
    for (const entry of await fs.readdir(folder, { withFileTypes: true })) {
      const child = path.join(folder, entry.name)
      if (await leadsToDirectory(entry, child))
        found.push(...(await findAllSkillDirectories(child, maxDepth - 1)))
    }
    return found
  } catch (error) {
    logger.debug('Failed to read subdirectory during skill search', { folder, error })
    return []
  }
}

async function leadsToDirectory(entry: Dirent, place: string): Promise<boolean> {
  if (!entry.isSymbolicLink()) return entry.isDirectory()
  try {
    return (await fs.stat(place)).isDirectory()
  } catch {
    return false // It leads nowhere.
  }
}

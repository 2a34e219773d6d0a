import type { Stats } from 'node:fs'
import { lstat, mkdir, open, readdir, rm } from 'node:fs/promises'
import path from 'node:path'

import { isNodeError, isPathInside } from '../core/fs'
import { isMissing, isRealPathInside } from '../files/pathGuards'

/**
 * The folders that the application keeps for agents. Agents write into them, and they are removed with all that is in
 * them: nothing may lead out of them, so a link on the way is refused wherever it points.
 */

/** Empty until somebody writes them: who the agent is, and what it knows of its user. */
export const AGENT_DATA_FILES = ['SOUL.md', 'USER.md'] as const
const MEMORY = 'memory'

const agentDataDirectoryPath = (root: string, agentId: string): string => path.join(root, agentId)

// ---- any folder below a root ----------------------------------------------------------------------------

export async function assertAgentStoragePath(storageRoot: string, targetPath: string): Promise<void> {
  const root = path.resolve(storageRoot)
  const target = path.resolve(targetPath)
  if (!isPathInside(target, root)) throw new Error(`Agent storage path escapes its root: ${target}`)
  if (!isRealDirectory(await lstatIfExists(root))) {
    throw new Error(`Agent storage root must be a real directory: ${root}`)
  }
  let segment = root
  for (const name of path.relative(root, target).split(path.sep).filter(Boolean)) {
    segment = path.join(segment, name)
    const status = await lstatIfExists(segment)
    if (!status) break
    if (status.isSymbolicLink()) throw new Error(`Agent storage path contains a symbolic link: ${segment}`)
    if (segment !== target && !status.isDirectory()) {
      throw new Error(`Agent storage path parent is not a directory: ${segment}`)
    }
  }
  if (!(await isRealPathInside(target, root))) {
    throw new Error(`Agent storage path resolves outside its root: ${target}`)
  }
}

export async function ensureAgentStorageDirectory(storageRoot: string, targetPath: string): Promise<void> {
  await mkdir(storageRoot, { recursive: true })
  await assertAgentStoragePath(storageRoot, targetPath)
  await mkdir(targetPath, { recursive: true })
  // Somebody may have changed the way while it was made.
  await assertAgentStoragePath(storageRoot, targetPath)
  await assertRealDirectory(targetPath, 'Agent storage directory')
}

// ---- the folder of an agent -----------------------------------------------------------------------------

/** Makes what is missing of it, and answers its path. */
export async function ensureAgentDataDirectory(
  root: string,
  agentId: string,
  { createFiles = true }: { createFiles?: boolean } = {},
): Promise<string> {
  const folder = agentDataDirectoryPath(root, agentId)
  await ensureAgentStorageDirectory(root, folder)
  await ensureAgentStorageDirectory(root, path.join(folder, MEMORY))
  if (createFiles) for (const name of AGENT_DATA_FILES) await ensureEmptyFile(path.join(folder, name))
  return assertAgentDataDirectory(root, agentId)
}

/** For a new agent: one that is there belongs to somebody else. */
export async function createAgentDataDirectory(root: string, agentId: string): Promise<string> {
  const folder = agentDataDirectoryPath(root, agentId)
  await ensureAgentStorageDirectory(root, root)
  await assertAgentStoragePath(root, folder)
  if (await lstatIfExists(folder)) throw new Error(`Agent data directory already exists: ${folder}`)
  await mkdir(folder)
  try {
    return await ensureAgentDataDirectory(root, agentId)
  } catch (error) {
    await rm(folder, { recursive: true, force: true }).catch(() => {}) // What went wrong first is what counts.
    throw error
  }
}

export async function assertAgentDataDirectory(root: string, agentId: string): Promise<string> {
  const folder = agentDataDirectoryPath(root, agentId)
  await assertAgentStoragePath(root, folder)
  await assertRealDirectory(folder, 'Agent data directory')
  await assertRealDirectory(path.join(folder, MEMORY), 'Agent memory directory')
  for (const name of AGENT_DATA_FILES) {
    const file = path.join(folder, name)
    const status = await lstatIfExists(file)
    if (status && !status.isFile()) throw unsafeFile(file)
  }
  return folder
}

export async function removeAgentDataDirectory(root: string, agentId: string): Promise<void> {
  const folder = agentDataDirectoryPath(root, agentId)
  await assertAgentStoragePath(root, folder)
  const status = await lstatIfExists(folder)
  if (!status) return
  if (!isRealDirectory(status) || path.resolve(folder) === path.resolve(root)) {
    throw new Error(`Refusing to recursively remove unsafe agent data path: ${folder}`)
  }
  await rm(folder, { recursive: true })
}

/** One that is there keeps its content. */
async function ensureEmptyFile(file: string): Promise<void> {
  try {
    await (await open(file, 'wx', 0o600)).close()
  } catch (error) {
    if (!isNodeError(error, 'EEXIST')) throw error
    if (!(await lstatIfExists(file))?.isFile()) throw unsafeFile(file)
  }
}

/** The file of this name, whatever its letter case: people write these files, too. Links are refused. */
export async function findAgentFile(folder: string, name: string): Promise<string | undefined> {
  const entries = await readdir(folder, { withFileTypes: true })
  const alike = entries.filter((entry) => entry.name.toLowerCase() === name.toLowerCase())
  const found = alike.find((entry) => entry.name === name) ?? alike.find((entry) => entry.isFile())
  if (!found) return undefined
  const file = path.join(folder, found.name)
  if (!found.isFile()) throw unsafeFile(file)
  return file
}

// ---- what lies at a path ----------------------------------------------------------------------------------

const unsafeFile = (file: string) => new Error(`Agent data file must be a real file: ${file}`)

async function assertRealDirectory(folder: string, what: string): Promise<void> {
  if (isRealDirectory(await lstatIfExists(folder))) return
  throw new Error(`${what} must be a real directory: ${folder}`)
}

/** Of a link these say what the link is, not where it leads. */
const isRealDirectory = (status: Stats | undefined): boolean => status?.isDirectory() ?? false

async function lstatIfExists(target: string): Promise<Stats | undefined> {
  try {
    return await lstat(target)
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

import fs from 'node:fs/promises'
import path from 'node:path'

import { stringify } from 'yaml'

import { application } from '../../core/application'
import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { isPathInside, readOrNull } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { isWin } from '../../core/platform'
import { agentGlobalSkillService } from '../../data/agent/AgentGlobalSkillService'
import { computeDirectoryHash, DESCRIPTOR, findDescriptor } from './skillFolders'
import { parseSkillMetadata } from './skillMetadata'

/**
 * The agents' program takes skills from plugins alone, and reads all that is in one: so it sees a folder in which each
 * sound skill of the library stands once more, and nothing else.
 */

const logger = loggerService.withContext('SkillMirror')

/** Holds the version of the program that has brought a built-in skill. */
export const BUILTIN_VERSION_FILE = '.builtin-version'

/** Before the names of its skills: "library:pdf". */
export const LIBRARY_PLUGIN = 'library'

export const getPluginFolder = (folderName = LIBRARY_PLUGIN): string =>
  path.join(application.getPath('feature.agents.claude.root'), 'skill-plugins', folderName)
export const getMirrorRoot = (): string => path.join(getPluginFolder(), 'skills')
const getStoragePath = (folderName: string) =>
  path.join(application.getPath('feature.agents.skills'), folderName)

/** File systems that ignore letter case would take two such names for one folder. */
export const folderKey = (folderName: string): string => folderName.toLowerCase()

export async function writePluginManifest(plugin = getPluginFolder(), name = LIBRARY_PLUGIN): Promise<void> {
  const folder = path.join(plugin, '.claude-plugin')
  await fs.mkdir(folder, { recursive: true })
  const manifest = { name, version: '1.0.0', description: 'Skills of this computer' }
  await fs.writeFile(path.join(folder, 'plugin.json'), JSON.stringify(manifest, null, 2))
}

export async function linkMirror(folderName: string): Promise<void> {
  const root = getMirrorRoot()
  const target = path.resolve(root, folderName)
  if (target === path.resolve(root) || !isPathInside(target, root)) {
    logger.warn('Refusing to mirror skill outside Claude config root', { folderName })
    return
  }
  const obstacle = await findObstacle(folderName)
  if (obstacle) {
    logger.warn(obstacle, { folderName })
    return unlinkMirror(folderName)
  }
  try {
    await makeMirror(getStoragePath(folderName), target, isBuiltin(folderName))
  } catch (error) {
    logger.warn('Failed to mirror skill to Claude config', { folderName, error })
  }
}

export async function unlinkMirror(folderName: string): Promise<void> {
  try {
    await fs.rm(path.join(getMirrorRoot(), folderName), { recursive: true, force: true })
  } catch (error) {
    logger.warn('Failed to remove skill mirror', { folderName, error })
  }
}

export async function reconcileMirror(): Promise<void> {
  const skills = agentGlobalSkillService.listAll()
  for (const { folderName } of skills) await linkMirror(folderName)
  const known = new Set(skills.map((skill) => folderKey(skill.folderName)))
  const root = getMirrorRoot()
  await fs.mkdir(root, { recursive: true })
  for (const entry of await fs.readdir(root, { withFileTypes: true })) {
    if (!entry.isFile() && !known.has(folderKey(entry.name))) await unlinkMirror(entry.name)
  }
}

const rowsOf = (folderName: string) =>
  agentGlobalSkillService.listAll().filter((skill) => folderKey(skill.folderName) === folderKey(folderName))
const isBuiltin = (folderName: string) => rowsOf(folderName)[0]?.source === 'builtin'

async function findObstacle(folderName: string): Promise<string | undefined> {
  const [skill, ...others] = rowsOf(folderName)
  if (others.length > 0) return 'Refusing to mirror a case-ambiguous catalog skill'
  const storage = getStoragePath(folderName)
  try {
    if (!(await findDescriptor(storage))) return 'Skill source descriptor unavailable; removed mirror'
    if (skill?.source !== 'builtin') return undefined
    const isAsShipped = (await computeBuiltinHash(storage)) === skill.contentHash
    return isAsShipped ? undefined : 'Refusing to mirror modified built-in skill content'
  } catch (error) {
    logger.warn('Failed to verify skill content', { folderName, error })
    return 'Skill source descriptor unavailable; removed mirror'
  }
}

export const computeBuiltinHash = (folder: string): Promise<string> =>
  computeDirectoryHash(folder, { ignoredRelativePaths: [BUILTIN_VERSION_FILE] })

/** Of built-in skills a copy, which nobody changes by accident. */
async function makeMirror(storage: string, target: string, isCopy: boolean): Promise<void> {
  if (!isCopy) return mirrorSkill(storage, target)
  await fs.rm(target, { recursive: true, force: true })
  await fs.cp(storage, target, { recursive: true })
  await writePlainDescriptor(storage, target)
}

/**
 * The skill once more, without what it would allow itself: whoever lets a skill be used has not yet agreed to its
 * commands. What is right already stays as it is, since a program may be reading it.
 */
export async function mirrorSkill(source: string, target: string): Promise<void> {
  if ((await fs.lstat(target).catch(() => undefined))?.isSymbolicLink()) await fs.rm(target)
  await fs.mkdir(target, { recursive: true })
  const entries = (await fs.readdir(source)).filter((name) => name.toLowerCase() !== DESCRIPTOR.toLowerCase())
  for (const name of await fs.readdir(target)) {
    if (name === DESCRIPTOR || entries.includes(name)) continue
    await fs.rm(path.join(target, name), { recursive: true, force: true })
  }
  for (const name of entries) await linkEntry(path.join(source, name), path.join(target, name))
  await writePlainDescriptor(source, target)
}

async function writePlainDescriptor(source: string, target: string): Promise<void> {
  const { name, description } = await parseSkillMetadata(source, { calculateSize: false })
  const text = await fs.readFile((await findDescriptor(source))!, 'utf8')
  const instructions = text.replace(/^\uFEFF?---[^\S\n]*\n[^]*?\n---[^\S\n]*(?:\n|$)/, '')
  const file = path.join(target, DESCRIPTOR)
  const plain = `---\n${stringify({ name, description })}---\n${instructions}`
  if ((await readOrNull(file)) !== plain) await atomicWriteFile(file, plain)
}

async function linkEntry(source: string, target: string): Promise<void> {
  const current = await fs.readlink(target).catch(() => undefined)
  // Windows ends the target of a link with a backslash.
  if (current !== undefined && path.resolve(current) === path.resolve(source)) return
  await fs.rm(target, { recursive: true, force: true })
  // On Windows not everybody may link files.
  if (isWin && (await fs.stat(source)).isFile()) await fs.copyFile(source, target)
  else await fs.symlink(source, target, 'junction')
}

import { constants, type Dirent, lstatSync } from 'node:fs'
import { copyFile, mkdir, readdir, rename } from 'node:fs/promises'
import path from 'node:path'

import { parseJSONOrText } from '@shared/utils/parseJson'

import { application } from '../../core/application'
import { isNodeError, isThere } from '../../core/fs'
import { nearestExistingRealPath } from '../../files/pathGuards'
import { AGENT_DATA_FILES } from '../dataDirectory'

/** Folders of the previous generation. They are only read. */

const managedNameOf = (oldAgentId: string): string => oldAgentId.slice(-9)

/** Where an agent worked for which nobody had chosen a folder. All its sessions shared that one. */
export const managedWorkspaceOf = (oldAgentId: string): string =>
  path.join(application.getPath('feature.agents.data'), path.basename(managedNameOf(oldAgentId)))

/** The folder that the person had chosen, by the first of the records that names one. */
export function findChosenWorkspace(oldAgentId: string, ...records: unknown[]): string | undefined {
  const folders = records.map((record) => {
    const value = typeof record === 'string' ? parseJSONOrText(record) : undefined
    const first: unknown = Array.isArray(value) ? value[0] : value
    return typeof first === 'string' ? first.trim() : ''
  })
  const folder = folders.find((place) => path.isAbsolute(place))
  // The data folder may have been elsewhere then.
  const managed = path.join('Agents', managedNameOf(oldAgentId))
  if (folder && !path.normalize(folder).endsWith(path.sep + managed)) return path.normalize(folder)
  // Some put a link in its place that leads to a folder of their own.
  const place = managedWorkspaceOf(oldAgentId)
  return lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink() ? place : undefined
}

/** Who the agent is and what it knows. Today that lies apart from its work. */
const IDENTITY = [...AGENT_DATA_FILES, 'memory']
const isIdentity = (name: string): boolean =>
  IDENTITY.some((known) => known.toLowerCase() === name.toLowerCase())

/** What is there already stays. */
export async function copyIdentity(workspace: string, agentFolder: string, copying: Copying): Promise<void> {
  for (const entry of await listReadable(workspace, copying)) {
    const name = IDENTITY.find((known) => known.toLowerCase() === entry.name.toLowerCase())
    if (name) await copyEntry(entry, path.join(agentFolder, name), copying)
  }
}

export async function copyWork(workspace: string, to: string, copying: Copying): Promise<void> {
  for (const entry of await listReadable(workspace, copying)) {
    if (!isIdentity(entry.name)) await copyEntry(entry, path.join(to, entry.name), copying)
  }
}

export async function copyFolder(from: string, to: string, copying: Copying): Promise<void> {
  await mkdir(to, { recursive: true })
  for (const entry of await listReadable(from, copying))
    await copyEntry(entry, path.join(to, entry.name), copying)
}

export interface Copying {
  /** Big folders take a while, in which the window wants to be drawn. */
  progress(): Promise<void>
  /** A file or folder that the person may not read, for one. It costs nothing else. */
  leaveOut(place: string): void
}

/**
 * What is there already was made by an earlier run or has been worked on since, so it stays. Links are left out: agents
 * delete and change what is below their folders, and a link may lead anywhere.
 */
async function copyEntry(entry: Dirent, to: string, copying: Copying): Promise<void> {
  const from = path.join(entry.parentPath, entry.name)
  if (entry.isDirectory()) await copyFolder(from, to, copying)
  else if (entry.isFile()) await copyMissing(from, to, copying)
}

async function copyMissing(from: string, to: string, copying: Copying): Promise<void> {
  if (isThere(to)) return
  await mkdir(path.dirname(to), { recursive: true })
  // Under its own name only as a whole: the program may end at any moment.
  const unfinished = `${to}.migrating`
  await unlessUnreadable(from, copying, async () => {
    await copyFile(from, unfinished, constants.COPYFILE_FICLONE)
    await rename(unfinished, to)
  })
  await copying.progress()
}

const listReadable = async (folder: string, copying: Copying): Promise<Dirent[]> =>
  (await unlessUnreadable(folder, copying, () => listIfThere(folder))) ?? []

async function unlessUnreadable<Result>(
  place: string,
  { leaveOut }: Copying,
  read: () => Promise<Result>,
): Promise<Result | undefined> {
  try {
    return await read()
  } catch (error) {
    if (!UNREADABLE.some((code) => isNodeError(error, code))) throw error
    leaveOut(place)
    return undefined
  }
}

const UNREADABLE = ['EACCES', 'EPERM', 'EBUSY', 'ENOENT', 'ENAMETOOLONG']

async function listIfThere(folder: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true })
  } catch (error) {
    if (isNodeError(error, 'ENOENT') || isNodeError(error, 'ENOTDIR')) return []
    throw error
  }
}

// ---- what the agents' program has kept ------------------------------------------------------------------------

const TRANSCRIPT = '.jsonl'
const SKILL_FILE = 'SKILL.md'

interface OldProgramFiles {
  /** What was said in a conversation, by the token with which the program takes it up again. */
  transcripts: Map<string, string>
  /** By their names. */
  skills: Map<string, string>
}

export async function findProgramFiles(copying: Copying): Promise<OldProgramFiles> {
  const found: OldProgramFiles = { transcripts: new Map(), skills: new Map() }
  const places = [application.getPath('v1.agents.claude'), application.getPath('feature.agents.skills')]
  for (const place of places) {
    for (const entry of await listFiles(place, copying)) {
      const { name, parentPath } = entry
      if (name.endsWith(TRANSCRIPT)) {
        found.transcripts.set(name.slice(0, -TRANSCRIPT.length), path.join(parentPath, name))
      }
      if (name.toLowerCase() === SKILL_FILE.toLowerCase())
        found.skills.set(path.basename(parentPath), parentPath)
    }
  }
  return found
}

/** Also those of all folders below. */
async function listFiles(folder: string, copying: Copying): Promise<Dirent[]> {
  const files: Dirent[] = []
  for (const entry of await listReadable(folder, copying)) {
    if (entry.isDirectory()) files.push(...(await listFiles(path.join(folder, entry.name), copying)))
    else if (entry.isFile()) files.push(entry)
  }
  return files
}

/** Longer names the program cuts, in a way of its own. */
const MAX_PROJECT_NAME = 200

/** The program looks for its transcripts by the folder in which it works. False when nobody knows under which name. */
export async function copyTranscript(from: string, workspace: string, copying: Copying): Promise<boolean> {
  const place = await nearestExistingRealPath(workspace)
  const project = place.replaceAll(/[^A-Za-z0-9]/g, '-')
  if (project.length > MAX_PROJECT_NAME) return false
  const projects = path.join(application.getPath('feature.agents.claude.root'), 'projects')
  await copyMissing(from, path.join(projects, project, path.basename(from)), copying)
  return true
}

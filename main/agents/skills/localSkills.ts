import fs from 'node:fs/promises'
import path from 'node:path'

import type { LocalSkill } from '@shared/ipc/skills'

import { isPathInside } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { isMissing } from '../../files/pathGuards'
import { parseSkillMetadata, PluginError } from './skillMetadata'

const logger = loggerService.withContext('LocalSkills')

export const getLocalSkillsFolder = (workdir: string): string => path.join(workdir, '.claude/skills')

/** The skills that a folder carries itself. A link into the library is one of the library's. */
export async function listLocalSkills(workdir: string, library: string): Promise<LocalSkill[]> {
  const root = getLocalSkillsFolder(workdir)
  const skills: LocalSkill[] = []
  for (const filename of await listFolders(root, library)) {
    try {
      const { name, description } = await parseSkillMetadata(path.join(root, filename), {
        calculateSize: false,
      })
      skills.push({ name, description, filename })
    } catch (error) {
      const isGone = error instanceof PluginError && isMissing(error.cause)
      if (!isGone) logger.warn('Failed to parse skill metadata; skipping', { root, filename, error })
    }
  }
  return skills
}

async function listFolders(root: string, library: string): Promise<string[]> {
  try {
    const entries = await fs.readdir(root, { withFileTypes: true })
    const folders: string[] = []
    for (const entry of entries) {
      const isOwn = entry.isSymbolicLink() && (await leadsElsewhere(path.join(root, entry.name), library))
      if (entry.isDirectory() || isOwn) folders.push(entry.name)
    }
    return folders
  } catch (error) {
    if (!isMissing(error)) logger.warn('Failed to enumerate skills directory', { root, error })
    return []
  }
}

async function leadsElsewhere(link: string, library: string): Promise<boolean> {
  try {
    const target = await fs.realpath(link)
    return !isPathInside(target, await fs.realpath(library)) && (await fs.stat(target)).isDirectory()
  } catch (error) {
    logger.warn('Failed to resolve local skill symlink; skipping', { link, error })
    return false
  }
}

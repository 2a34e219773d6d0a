import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'

import { getErrorMessage } from '@shared/utils/errorMessage'

import { loggerService } from '../../core/logger'
import { isMissing } from '../../files/pathGuards'
import { findAllSkillDirectories, isRegularFile } from './skillFolders'
import { getPluginFolder, mirrorSkill, writePluginManifest } from './skillMirror'

const logger = loggerService.withContext('WorkspacePlugins')

interface OfferedPlugin {
  folder: string
  /** As the program calls them. */
  skills: string[]
}

/**
 * The plugins that a folder carries, with their skills and nothing else: their hooks, servers and programs would run
 * as soon as somebody opens the folder, and nobody has agreed to that.
 */
export async function linkWorkspacePlugins(workdir: string): Promise<OfferedPlugin[]> {
  const plugins: OfferedPlugin[] = []
  const root = path.join(workdir, '.claude/plugins')
  for (const entry of await listPlugins(root)) {
    try {
      const source = path.join(root, entry)
      const name = `plugin-${entry.toLowerCase().replace(/[^a-z0-9]+/g, '-')}`
      const key = createHash('sha256').update(source).digest('hex').slice(0, 16)
      const folder = getPluginFolder(`${name}-${key}`)
      await writePluginManifest(folder, name)
      const skills: string[] = []
      for (const skill of await findAllSkillDirectories(path.join(source, 'skills'))) {
        const filename = path.basename(skill)
        await mirrorSkill(skill, path.join(folder, 'skills', filename))
        skills.push(`${name}:${filename}`)
      }
      if (skills.length > 0) plugins.push({ folder, skills })
    } catch (error) {
      logger.warn('Failed to load a plugin', { root, entry, error: getErrorMessage(error) })
    }
  }
  return plugins
}

async function listPlugins(root: string): Promise<string[]> {
  try {
    const entries = await fs.readdir(root, { withFileTypes: true })
    const names = entries.flatMap((entry) => (entry.isDirectory() ? entry.name : []))
    const manifests = names.map((name) => isRegularFile(path.join(root, name, '.claude-plugin/plugin.json')))
    const isPlugin = await Promise.all(manifests)
    return names.filter((_, index) => isPlugin[index])
  } catch (error) {
    if (!isMissing(error)) logger.warn('Failed to load plugins', { root, error: getErrorMessage(error) })
    return []
  }
}

import fs from 'node:fs/promises'
import path from 'node:path'

import type { SystemSkill } from '@shared/ipc/skills'

import { isPathInside } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { findAllSkillDirectories } from './skillFolders'
import { parseSkillMetadata } from './skillMetadata'

const logger = loggerService.withContext('SystemSkills')

interface SystemSkillSource {
  id: string
  name: string
  folder: string
}

/** Where other programs keep their skills. */
export function buildSystemSkillSources(home: string, env: NodeJS.ProcessEnv): SystemSkillSource[] {
  const config = env.XDG_CONFIG_HOME || path.join(home, '.config')
  const claude = env.CLAUDE_CONFIG_DIR || path.join(home, '.claude')
  const codex = env.CODEX_HOME || path.join(home, '.codex')
  return [
    { id: 'agents', name: 'Agent Skills', folder: path.join(home, '.agents/skills') },
    { id: 'agents-xdg', name: 'Agent Skills', folder: path.join(config, 'agents/skills') },
    { id: 'claude-code', name: 'Claude Code', folder: path.join(claude, 'skills') },
    { id: 'codex', name: 'Codex', folder: path.join(codex, 'skills') },
    { id: 'cursor', name: 'Cursor', folder: path.join(home, '.cursor/skills') },
    { id: 'gemini-cli', name: 'Gemini CLI', folder: path.join(home, '.gemini/skills') },
    { id: 'github-copilot', name: 'GitHub Copilot', folder: path.join(home, '.copilot/skills') },
    { id: 'opencode', name: 'OpenCode', folder: path.join(config, 'opencode/skills') },
    { id: 'openclaw', name: 'OpenClaw', folder: path.join(home, '.openclaw/skills') },
    { id: 'clawdbot', name: 'ClawdBot', folder: path.join(home, '.clawdbot/skills') },
    { id: 'moltbot', name: 'MoltBot', folder: path.join(home, '.moltbot/skills') },
    { id: 'qoder', name: 'Qoder', folder: path.join(home, '.qoder/skills') },
    { id: 'qoder-cn', name: 'Qoder CN', folder: path.join(home, '.qoder-cn/skills') },
    { id: 'qwen-code', name: 'Qwen Code', folder: path.join(home, '.qwen/skills') },
  ]
}

/** Without what the library can tell about them. Several programs may share one folder. */
type FoundSkill = Omit<SystemSkill, 'status' | 'registeredSkillId'>

export async function findSystemSkills(
  sources: readonly SystemSkillSource[],
  library: string,
): Promise<FoundSkill[]> {
  const found = new Map<string, FoundSkill>()
  for (const { id: sourceId, name: sourceName, folder } of sources) {
    for (const directory of await findAllSkillDirectories(folder)) {
      try {
        const directoryPath = await fs.realpath(directory)
        if (isPathInside(directoryPath, library)) continue
        const known = found.get(directoryPath)
        if (known) known.placements.push({ sourceId, sourceName })
        else {
          const { name, description, filename } = await parseSkillMetadata(directoryPath, {
            calculateSize: false,
          })
          const placements = [{ sourceId, sourceName }]
          found.set(directoryPath, {
            id: directoryPath,
            name,
            description,
            filename,
            directoryPath,
            placements,
          })
        }
      } catch (error) {
        logger.warn('Failed to read a system skill; skipping', { directory, error })
      }
    }
  }
  return [...found.values()]
}

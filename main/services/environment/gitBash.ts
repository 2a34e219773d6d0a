import { existsSync } from 'node:fs'
import path from 'node:path'

import { loggerService } from '../../core/logger'
import { isWin } from '../../core/platform'
import { findExecutable, getCommonGitRoots } from './executables'

const logger = loggerService.withContext('GitBash')

/** The shell that comes with Git for Windows, on which command-line agents rely there. */
export async function findGitBash(customPath?: string): Promise<string | undefined> {
  if (!isWin) return undefined
  if (customPath) {
    const custom = validateGitBashPath(customPath)
    if (custom) {
      logger.debug('Using custom Git Bash path from config', { path: custom })
      return custom
    }
    logger.warn('Custom Git Bash path provided but invalid', { path: customPath })
  }
  const override = readOverride('Using CLAUDE_CODE_GIT_BASH_PATH override for bash.exe')
  if (override) return override

  const gitPath = await findExecutable('git')
  if (gitPath) {
    const root = path.resolve(gitPath, '..', '..')
    const checkedPaths = [
      path.join(root, 'bin', 'bash.exe'),
      path.resolve(gitPath, '..', 'bash.exe'),
      path.join(root, 'usr', 'bin', 'bash.exe'),
    ]
    const derived = checkedPaths.find((file) => existsSync(file))
    if (derived) {
      logger.debug('Found bash.exe via git.exe path derivation', { path: derived })
      return derived
    }
    logger.debug('bash.exe not found at expected locations relative to git.exe', { gitPath, checkedPaths })
  }
  const common = getCommonGitRoots().map((root) => path.join(root, 'bin', 'bash.exe'))
  const found = common.find((file) => existsSync(file))
  if (found) logger.debug('Found bash.exe at common path', { path: found })
  else logger.debug('bash.exe not found - checked git derivation and common paths')
  return found
}

export function validateGitBashPath(customPath?: string): string | undefined {
  if (!customPath) return undefined
  const file = path.resolve(customPath)
  if (!existsSync(file)) {
    logger.warn('Custom Git Bash path does not exist', { path: file })
    return undefined
  }
  if (!file.toLowerCase().endsWith('bash.exe')) {
    logger.warn('Custom Git Bash path is not bash.exe', { path: file })
    return undefined
  }
  logger.debug('Validated custom Git Bash path', { path: file })
  return file
}

function readOverride(message: string): string | undefined {
  const override = process.env.CLAUDE_CODE_GIT_BASH_PATH
  if (!override) return undefined
  const file = validateGitBashPath(override)
  if (file) logger.debug(message, { path: file })
  else logger.warn('CLAUDE_CODE_GIT_BASH_PATH provided but path is invalid')
  return file
}

import fs from 'node:fs/promises'
import path from 'node:path'

import { isPathInside } from '../../../core/fs'
import { loggerService } from '../../../core/logger'
import { executeCommand } from '../../../services/environment/executeCommand'
import { findExecutableInEnv } from '../../../services/environment/executables'
import { getShellEnv } from '../../../services/environment/shellEnvironment'
import { findAllSkillDirectories, findDescriptor } from '../skillFolders'
import { parseSkillMetadata } from '../skillMetadata'

const logger = loggerService.withContext('SkillRepositories')

export const GITHUB = 'github.com'
const CLONE_TIMEOUT_MS = 300_000
const SEARCH_DEPTH = 8

export const getRepositoryUrl = (owner: string, repo: string): string => `https://${GITHUB}/${owner}/${repo}`

/** Without empty segments; empty for none. */
export const normalizeDirectoryPath = (folder = ''): string =>
  folder
    .split(/[/\\]/)
    .filter((segment) => segment && segment !== '.')
    .join('/')

/** Git for Windows would write other line ends, with which no shell runs a script, and refuses long paths. */
const AS_PUBLISHED = ['core.autocrlf=false', 'core.eol=lf', 'core.longpaths=true'].flatMap((setting) => [
  '--config',
  setting,
])

/** Its main branch as it is now, or as it was at a commit. */
export async function cloneRepository(
  url: string,
  folder: string,
  signal?: AbortSignal,
  commit?: string,
): Promise<void> {
  const program = (await findExecutableInEnv('git')) ?? 'git'
  // Nobody would see a question for a password.
  const quiet = { GIT_TERMINAL_PROMPT: '0', GIT_ASKPASS: '', GCM_INTERACTIVE: 'never' }
  const env = { ...(await getShellEnv()), ...quiet }
  const git = (...args: string[]) => executeCommand(program, args, { env, timeout: CLONE_TIMEOUT_MS, signal })
  await git('clone', ...AS_PUBLISHED, '--depth', '1', '--', url, folder)
  if (!commit) return
  await git('-C', folder, 'fetch', '--depth', '1', 'origin', commit)
  await git('-C', folder, 'checkout', '--detach', commit)
}

/** The one skill that is meant: by its folder, by its name, or the only one. */
export async function resolveSkillDirectory(
  repository: string,
  { name, directoryPath }: { name?: string; directoryPath?: string } = {},
): Promise<string> {
  if (directoryPath !== undefined) {
    const folder = path.resolve(repository, directoryPath)
    if (!isPathInside(folder, repository)) {
      throw new Error(`Skill directory path escapes the repository: ${directoryPath}`)
    }
    if (await findDescriptor(folder)) return validateRepositorySkillDirectory(repository, folder)
    throw new Error(`No SKILL.md found at the specified skill directory: ${directoryPath}`)
  }
  const candidates = await findAllSkillDirectories(repository, SEARCH_DEPTH)
  if (name !== undefined) {
    const named = await namedSo(candidates, name)
    if (named.length > 1) {
      throw new Error(`Multiple SKILL.md files declare the specified skill: ${name}`)
    }
    if (named[0]) return validateRepositorySkillDirectory(repository, named[0])
    throw new Error(`No SKILL.md found for the specified skill: ${name}`)
  }
  if (!candidates[0]) throw new Error(`No skill directory found in ${repository}`)
  if (candidates.length > 1) {
    logger.warn('resolveSkillDirectory: fallback to first candidate', { count: candidates.length })
  }
  return validateRepositorySkillDirectory(repository, candidates[0])
}

async function namedSo(candidates: readonly string[], name: string): Promise<string[]> {
  const named: string[] = []
  for (const folder of candidates) {
    try {
      const metadata = await parseSkillMetadata(folder, { calculateSize: false })
      if (metadata.name === name) named.push(folder)
    } catch (error) {
      logger.warn('Failed to parse repository skill candidate', { folder, error })
    }
  }
  return named
}

/** The skill's real folder. A link in the repository could make a skill of any folder of this computer. */
export async function validateRepositorySkillDirectory(repository: string, folder: string): Promise<string> {
  const [root, skill] = await Promise.all([fs.realpath(repository), fs.realpath(folder)])
  if (!isPathInside(skill, root)) {
    throw new Error(`Skill directory resolves outside the repository: ${folder}`)
  }
  const descriptor = await findDescriptor(skill)
  if (!descriptor) throw new Error(`No SKILL.md found in ${folder}`)
  if (!isPathInside(await fs.realpath(descriptor), root)) {
    throw new Error(`Skill descriptor resolves outside the repository: ${descriptor}`)
  }
  return skill
}

import fs from 'node:fs/promises'
import path from 'node:path'

import ignore from 'ignore'

import { isNodeError } from '../../core/fs'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('DirectoryListing')

/** Folders with thousands of files that nobody reads. */
export const PACKAGE_DIRS = ['.git', 'node_modules', '.venv', '__pycache__'] as const
/** Folders full of files that programs have made. People have folders of such names, too. */
export const EXCLUDED_DIRS = [...PACKAGE_DIRS, 'dist', 'build', 'target', '.next', '.cache'] as const
const DEFAULT_IGNORE_PATTERNS = EXCLUDED_DIRS.map((name) => `${name}/`)

const packages: ReadonlySet<string> = new Set(PACKAGE_DIRS)
/** For a path below the folder that is shown. */
export const isInPackages = (inside: string): boolean =>
  inside.split(path.sep).some((name) => packages.has(name))

/** Whether a path below the folder is one that its owner doesn't want to see. Rules such as "dist/" mean folders alone. */
export type IgnorePredicate = (target: string, isDirectory: boolean) => boolean

/** By the folder's own ".gitignore", those below it don't count. Nothing when its rules can't be understood. */
export async function loadGitignorePredicate(root: string): Promise<IgnorePredicate | undefined> {
  const folder = withSlashes(root).replace(/\/+$/, '')
  const text = await readRules(folder)
  try {
    const rules = ignore({ allowRelativePaths: true }).add(DEFAULT_IGNORE_PATTERNS).add(text).add('.git')
    return (target, isDirectory) => {
      const file = withSlashes(target)
      const inside = file.startsWith(`${folder}/`) ? file.slice(folder.length + 1) : ''
      return inside !== '' && rules.ignores(isDirectory ? `${inside}/` : inside)
    }
  } catch (error) {
    logger.warn(`Failed to parse .gitignore under ${root}`, error as Error)
    return undefined
  }
}

async function readRules(folder: string): Promise<string> {
  try {
    return await fs.readFile(path.join(`${folder}/`, '.gitignore'), 'utf8')
  } catch (error) {
    if (!isNodeError(error, 'ENOENT')) {
      const { code = 'unknown' } = error as NodeJS.ErrnoException
      logger.warn(`Could not read .gitignore under ${folder} (${code})`)
    }
    return ''
  }
}

const withSlashes = (target: string) => (path.sep === '\\' ? target.replaceAll('\\', '/') : target)

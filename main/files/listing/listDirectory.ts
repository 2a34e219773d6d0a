import fs from 'node:fs/promises'
import path from 'node:path'
import { setImmediate as pause } from 'node:timers/promises'

import type { DirectoryEntry, DirectoryListOptions } from '@shared/ipc/fileBridge'
import { foldText } from '@shared/utils/foldText'

import { loggerService } from '../../core/logger'
import {
  EXCLUDED_DIRS,
  type IgnorePredicate,
  isInPackages,
  loadGitignorePredicate,
  PACKAGE_DIRS,
} from './ignoreRules'
import { getFuzzyMatchScore, getGreedyMatchScore, isFuzzyMatch, isGreedySubstringMatch } from './matchNames'
import { readFolder } from './readFolder'
import { listFilesWithRipgrep } from './ripgrep'

const logger = loggerService.withContext('DirectoryListing')

type Options = Required<DirectoryListOptions>

const DEFAULT_DIRECTORY_LIST_OPTIONS: Options = {
  recursive: true,
  maxDepth: 3,
  includeHidden: false,
  includeFiles: true,
  includeDirectories: true,
  maxEntries: 200,
  searchPattern: '.',
  fuzzy: true,
  respectGitignore: true,
}

export async function listDirectory(folder: string, options?: DirectoryListOptions): Promise<string[]> {
  return (await listDirectoryEntries(folder, options)).map((entry) => entry.path)
}

/** Folders before files, each by name; or, for a fuzzy search, the files that fit best. */
export async function listDirectoryEntries(
  folder: string,
  given: DirectoryListOptions = {},
): Promise<DirectoryEntry[]> {
  const options = { ...DEFAULT_DIRECTORY_LIST_OPTIONS, ...given }
  const root = path.resolve(folder)
  try {
    const stats = await fs.stat(root)
    if (!stats.isDirectory()) throw new Error(`Path is not a directory: ${root}`)
  } catch (error) {
    logger.error(`Failed to access directory: ${root}`, error as Error)
    throw error
  }
  const query = options.searchPattern === '.' ? '' : foldText(options.searchPattern)
  const found = await (options.fuzzy && query
    ? searchFuzzily(root, query, options)
    : searchByName(root, query, options))
  return found
    .slice(0, options.maxEntries)
    .map((entry) => ({ ...entry, path: path.sep === '\\' ? entry.path.replaceAll('\\', '/') : entry.path }))
}

// ---- by name ------------------------------------------------------------------------------------------------------

async function searchByName(root: string, query: string, options: Options): Promise<DirectoryEntry[]> {
  const found: DirectoryEntry[] = []
  const isIgnored = options.respectGitignore
    ? await loadGitignorePredicate(root)
    : (target: string) => isInPackages(path.relative(root, target))
  await walk(root, 1, isIgnored, options, (entry, name) => {
    const isAsked = entry.isDirectory ? options.includeDirectories : options.includeFiles
    if (isAsked && foldText(name).includes(query)) found.push(entry)
  })
  const names = new Intl.Collator()
  return found.toSorted(
    (a, b) =>
      Number(b.isDirectory) - Number(a.isDirectory) ||
      names.compare(path.basename(a.path), path.basename(b.path)),
  )
}

async function walk(
  folder: string,
  level: number,
  isIgnored: IgnorePredicate | undefined,
  options: Options,
  visit: (entry: DirectoryEntry, name: string) => void,
): Promise<void> {
  let entries
  try {
    entries = await readFolder(folder)
  } catch (error) {
    logger.warn(`Failed to search directories in: ${folder}`, error as Error)
    return
  }
  const isDeepest = !options.recursive || (options.maxDepth > 0 && level >= options.maxDepth)
  await Promise.all(
    entries.map(async ({ name, isDirectory, isLink }) => {
      const target = path.join(folder, name)
      if ((name.startsWith('.') && !options.includeHidden) || isIgnored?.(target, isDirectory)) return
      visit({ path: target, isDirectory }, name)
      // A link may lead back.
      if (isDirectory && !isLink && !isDeepest) await walk(target, level + 1, isIgnored, options, visit)
    }),
  )
}

// ---- fuzzily ------------------------------------------------------------------------------------------------------

/** First those whose own name fits; when there are none, those where the folders on the way help. */
async function searchFuzzily(root: string, query: string, options: Options): Promise<DirectoryEntry[]> {
  const { includeHidden, recursive, maxDepth, respectGitignore } = options
  const depth = recursive ? maxDepth : 1
  const files = await listFilesWithRipgrep(root, [
    // Only the rules of this folder count, and they do so without a repository as well.
    ...(respectGitignore
      ? ['--no-require-git', '--no-ignore-parent', '--no-ignore-global']
      : ['--no-ignore']),
    ...(includeHidden ? ['--hidden'] : []),
    ...(respectGitignore ? EXCLUDED_DIRS : PACKAGE_DIRS).flatMap((name) => ['--glob', `!${name}/`]),
    ...(depth > 0 ? ['--max-depth', String(depth)] : []),
  ])
  const candidates = files.map((file) => {
    const relative = foldText(file.slice(root.length).replaceAll('\\', '/').replace(/^\//, ''))
    return { file, relative, name: relative.slice(relative.lastIndexOf('/') + 1) }
  })
  const byName = await rank(candidates, ({ name }) => isFuzzyMatch(name, query), getFuzzyMatchScore, query)
  if (byName.length > 0) return byName
  return rank(
    candidates,
    ({ relative }) => isGreedySubstringMatch(relative, query),
    getGreedyMatchScore,
    query,
  )
}

interface Candidate {
  file: string
  /** Below the folder, in lower case. */
  relative: string
  name: string
}

async function rank(
  candidates: readonly Candidate[],
  fits: (candidate: Candidate) => boolean,
  score: (relative: string, query: string) => number,
  query: string,
): Promise<DirectoryEntry[]> {
  const ranked: { path: string; score: number }[] = []
  for (const [index, candidate] of candidates.entries()) {
    if (index % 2000 === 1999) await pause() // Others want the thread as well.
    if (fits(candidate)) ranked.push({ path: candidate.file, score: score(candidate.relative, query) })
  }
  return ranked
    .toSorted((a, b) => b.score - a.score)
    .map((entry) => ({ path: entry.path, isDirectory: false }))
}

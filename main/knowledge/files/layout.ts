import { globSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { knowledgeFileProcessingExts } from '@shared/data/file'
import type { KnowledgeItem } from '@shared/data/knowledge'
import { z } from 'zod'

import { application } from '../../core/application'
import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { isNodeError } from '../../core/fs'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('KnowledgeFiles')

/**
 * Where the files of a base lie: everything that was added to it under "raw", by paths with "/" that are stored with
 * the items, and the index beside it.
 */

/** Also names the directory of the base, so that nothing else will do. */
export const KnowledgeBaseIdSchema = z
  .string()
  .regex(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i, 'Not the id of a knowledge base')

/** For what is on its way in or out; no material may lie there. */
export const ZENTRI_META_DIR = '.zentri'

export const getKnowledgeRoot = (): string => application.getPath('feature.knowledgebase.data')

export const getKnowledgeBaseDirectory = (baseId: string): string =>
  path.join(getKnowledgeRoot(), KnowledgeBaseIdSchema.parse(baseId))

export const getKnowledgeVectorStoreFilePathSync = (baseId: string): string =>
  path.join(getKnowledgeBaseDirectory(baseId), 'index.sqlite')

export function getKnowledgeBaseFilePath(baseId: string, relativePath: string): string {
  assertSafeKnowledgeRelativePath(relativePath)
  return path.join(getMaterialRoot(baseId), relativePath)
}

const getMaterialRoot = (baseId: string) => path.join(getKnowledgeBaseDirectory(baseId), 'raw')

/** A folder for what isn't material yet, or no longer. */
export const getKnowledgeWorkPath = (baseId: string, name: string): string =>
  path.join(getMaterialRoot(baseId), ZENTRI_META_DIR, name)

/** Copies that nobody is working on any more, right after a start. */
export const findLeftoverWork = (): string[] =>
  globSync(`*/raw/${ZENTRI_META_DIR}/*`, { cwd: getKnowledgeRoot() }).map((name) =>
    path.join(getKnowledgeRoot(), name),
  )

export function assertSafeKnowledgeRelativePath(relativePath: string): void {
  const refuse = (reason: string) => new Error(`${reason}: ${relativePath}`)
  const isAbsolute = path.posix.isAbsolute(relativePath) || path.win32.isAbsolute(relativePath)
  if (!relativePath || isAbsolute || relativePath.includes('\0'))
    throw refuse('Invalid knowledge relative path')
  const normalized = path.posix.normalize(relativePath.replaceAll('\\', '/'))
  if (/^\.{1,2}\/?$/.test(normalized) || normalized.startsWith('../')) {
    throw refuse('Invalid knowledge relative path')
  }
  if (normalized.split('/')[0]!.toLowerCase() === ZENTRI_META_DIR) {
    throw refuse('Knowledge relative path is reserved')
  }
}

// ---- names ----------------------------------------------------------------------------------------------

/** Paths that are taken. Many file systems don't tell "Docs" from "docs", nor one way to write "é" from another. */
export class ReservedPaths {
  private readonly taken = new Set<string>()

  add(relativePath: string): void {
    this.taken.add(spell(relativePath))
  }

  has = (relativePath: string): boolean => this.taken.has(spell(relativePath))

  /** The first segments of all paths. */
  getTopLevelNames(): ReservedPaths {
    const names = new ReservedPaths()
    for (const taken of this.taken) names.add(taken.split('/')[0]!)
    return names
  }
}

const spell = (relativePath: string) => relativePath.normalize('NFC').toLowerCase()

/** "report.pdf", "report_1.pdf", "report_2.pdf" … */
export function nextFreeKnowledgeRelativePath(
  relativePath: string,
  isFree: (candidate: string) => boolean,
  splitExtension = true,
): string {
  const ext = splitExtension ? path.posix.extname(relativePath) : ''
  const stem = relativePath.slice(0, relativePath.length - ext.length)
  let candidate = relativePath
  for (let count = 1; !isFree(candidate); count += 1) candidate = `${stem}_${count}${ext}`
  return candidate
}

/** With `reservesArtifact` the place of its Markdown is taken along with it. */
export function reserveImportedFileRelativePath(
  wanted: string,
  reservesArtifact: boolean,
  reserved: ReservedPaths,
): string {
  const isFree = (candidate: string) =>
    !reserved.has(candidate) &&
    !(reservesArtifact && reserved.has(getProcessedMarkdownRelativePath(candidate)))
  const chosen = nextFreeKnowledgeRelativePath(wanted, isFree)
  assertSafeKnowledgeRelativePath(chosen)
  reserved.add(chosen)
  if (reservesArtifact) reserved.add(getProcessedMarkdownRelativePath(chosen))
  return chosen
}

/** Where the text of a file lies that a document processor has read. */
export const getProcessedMarkdownRelativePath = (relativePath: string): string => `${relativePath}.md`

/** Whether the base has such files converted before they are read. */
export const needsProcessedArtifactReservation = (
  fileProcessorId: string | null | undefined,
  relativePath: string,
): boolean =>
  Boolean(fileProcessorId) &&
  knowledgeFileProcessingExts.includes(path.posix.extname(relativePath).toLowerCase())

/** All that the items occupy or will occupy. Pass those under deletion, too: their files are still to be removed. */
export function collectKnowledgeReservedRelativePaths(
  items: readonly KnowledgeItem[],
  { excludeItemId, fileProcessorId }: { excludeItemId?: string; fileProcessorId?: string | null } = {},
): ReservedPaths {
  const reserved = new ReservedPaths()
  for (const item of items) {
    if (item.id === excludeItemId) continue
    for (const relativePath of getStoredPaths(item)) reserved.add(relativePath)
    if (item.type !== 'file' || item.data.indexedRelativePath) continue
    const { relativePath } = item.data
    if (needsProcessedArtifactReservation(fileProcessorId, relativePath)) {
      reserved.add(getProcessedMarkdownRelativePath(relativePath))
    }
  }
  return reserved
}

function getStoredPaths({ type, data }: KnowledgeItem): string[] {
  const indexed = type === 'file' ? data.indexedRelativePath : undefined
  return [data.relativePath, indexed].filter((relativePath) => relativePath !== undefined)
}

// ---- files ----------------------------------------------------------------------------------------------

export async function writeFileIntoKnowledgeBaseAt(
  baseId: string,
  relativePath: string,
  text: string,
): Promise<string> {
  await atomicWriteFile(await prepareTarget(baseId, relativePath, false), text)
  return relativePath
}

async function prepareTarget(baseId: string, relativePath: string, overwrite: boolean): Promise<string> {
  const target = getKnowledgeBaseFilePath(baseId, relativePath)
  if (!overwrite) await assertTargetAvailable(target, relativePath)
  await fs.mkdir(path.dirname(target), { recursive: true })
  return target
}

async function assertTargetAvailable(target: string, relativePath: string): Promise<void> {
  try {
    await fs.lstat(target)
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return
    throw error
  }
  throw new Error(`Knowledge file already exists: ${relativePath}`)
}

/** With the Markdown that was made of them, also where nobody has come to note it; what `others` hold is not theirs. */
export async function deleteKnowledgeItemFiles(
  baseId: string,
  items: readonly KnowledgeItem[],
  others: ReservedPaths,
): Promise<void> {
  const prefixes = new Set(
    items.flatMap(({ type, data }) => (type === 'directory' && data.relativePath ? [data.relativePath] : [])),
  )
  const files = new Set(
    items.flatMap((item) => [
      ...getStoredPaths(item),
      ...(item.type === 'file'
        ? [getProcessedMarkdownRelativePath(item.data.relativePath)].filter((file) => !others.has(file))
        : []),
    ]),
  )
  await Promise.all([...prefixes].map((prefix) => remove(baseId, prefix)))
  const alone = [...files].filter((file) => !prefixes.has(file) && !prefixes.has(file.split('/')[0]!))
  await Promise.all(alone.map((file) => remove(baseId, file)))
  await pruneEmptyKnowledgeMaterialDirs(baseId, [...prefixes, ...alone])
}

const remove = (baseId: string, relativePath: string) =>
  fs.rm(getKnowledgeBaseFilePath(baseId, relativePath), { recursive: true, force: true, maxRetries: 3 })

export async function pruneEmptyKnowledgeMaterialDirs(
  baseId: string,
  relativePaths: readonly string[],
): Promise<void> {
  const directories = new Set<string>()
  for (const relativePath of relativePaths) {
    for (let directory = path.posix.dirname(relativePath); directory !== '.' && directory !== '/';) {
      directories.add(directory)
      directory = path.posix.dirname(directory)
    }
  }
  const depth = (directory: string) => directory.split('/').length
  for (const directory of [...directories].sort((one, other) => depth(other) - depth(one))) {
    try {
      await fs.rmdir(getKnowledgeBaseFilePath(baseId, directory))
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (code === 'ENOTEMPTY' || code === 'ENOENT' || code === 'EEXIST') continue
      logger.warn('Failed to prune empty knowledge material directory', { baseId, directory, code }, error)
    }
  }
}

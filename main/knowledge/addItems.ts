import fs from 'node:fs/promises'
import path from 'node:path'

import { knowledgeSupportedFileExts } from '@shared/data/file'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import {
  getKnowledgeItemConflictKey,
  getKnowledgeItemDisplayTitle,
  type KnowledgeAddConflict,
  type KnowledgeAddItemInput,
  type KnowledgeBase,
  type KnowledgeItem,
  type KnowledgeSource,
} from '@shared/data/knowledge'

import { copy } from '../core/atomicFiles/atomicStreams'
import { untilFree } from '../core/atomicFiles/heldFiles'
import type { CreateKnowledgeItem } from '../data/knowledge/KnowledgeItemService'
import { refusePrivateFiles } from '../files/pageAccess'
import {
  getKnowledgeBaseFilePath,
  getKnowledgeWorkPath,
  getProcessedMarkdownRelativePath,
  needsProcessedArtifactReservation,
  type ReservedPaths,
  reserveImportedFileRelativePath,
} from './files/layout'
import { sanitizeFilename } from '@shared/data/file'

/** What is new in a base: whether it holds the same already, and the copies of its files. */

// ---- conflicts ------------------------------------------------------------------------------------------

interface Conflicts {
  /** One a name, in the order in which they were met. */
  conflicts: KnowledgeAddConflict[]
  /** The items of the base that bear these names. */
  existingIds: string[]
  /** Of requests of one name, the last. */
  kept: KnowledgeAddItemInput[]
}

export function resolveKnowledgeAddConflicts(
  requests: readonly KnowledgeAddItemInput[],
  existingRoots: readonly KnowledgeItem[],
): Conflicts {
  const existing = Map.groupBy(existingRoots, (item) => toConflictMapKey(item))
  const last = new Map<string, KnowledgeAddItemInput>()
  const conflicts = new Map<string, KnowledgeAddConflict>()
  for (const request of requests) {
    const source = toSource(request)
    const key = toConflictMapKey(source)
    if (!key) continue
    const [first] = existing.get(key) ?? []
    if ((first || last.has(key)) && !conflicts.has(key)) {
      conflicts.set(key, { type: request.type, title: getKnowledgeItemDisplayTitle(first ?? source) })
    }
    last.set(key, request)
  }
  return {
    conflicts: [...conflicts.values()],
    existingIds: [...conflicts.keys()].flatMap((key) => (existing.get(key) ?? []).map(({ id }) => id)),
    kept: requests.filter((request) => {
      const key = toConflictMapKey(toSource(request))
      return !key || last.get(key) === request
    }),
  }
}

function toConflictMapKey(source: KnowledgeSource): string {
  const key = getKnowledgeItemConflictKey(source)
  return key && `${source.type}:${key}`
}

/** A request as the item that it becomes; a file is told from others by its own name, not by what is said of it. */
function toSource(request: KnowledgeAddItemInput): KnowledgeSource {
  if (request.type !== 'file') return request as KnowledgeSource
  const { source, path: file } = request.data
  return { type: 'file', data: { source, relativePath: getKnowledgeSourceRelativePath(file) } }
}

const getKnowledgeSourceRelativePath = (file: string): string =>
  sanitizeFilename(path.basename(file)).replace(/^\.+/, '_')

// ---- copies ---------------------------------------------------------------------------------------------

/**
 * The files of some requests, copied but not in their places yet: whatever can't be read shows before anything in the
 * base is changed.
 */
export class StagedItems {
  private readonly folder: string
  private readonly placed: string[] = []

  constructor(private readonly base: KnowledgeBase) {
    this.folder = getKnowledgeWorkPath(base.id, `adding-${crypto.randomUUID()}`)
  }

  async copy(requests: readonly KnowledgeAddItemInput[]): Promise<void> {
    for (const [index, request] of requests.entries()) {
      if (request.type === 'file') {
        assertSupportedKnowledgeFilePath(request.data.path)
        await this.stage(request.data.path, `${index}`)
        if (request.data.indexedPath) await this.stage(request.data.indexedPath, `${index}.md`)
      } else if (request.type === 'url' && request.data.snapshotPath) {
        await this.stage(request.data.snapshotPath, `${index}`)
      }
    }
  }

  /** In the lock of the base: the files go where they belong, and the item can be created. */
  async prepareRuntimeAddItemInput(
    request: KnowledgeAddItemInput,
    index: number,
    reserved: ReservedPaths,
  ): Promise<CreateKnowledgeItem> {
    const { groupId } = request
    if (request.type === 'url' && request.data.snapshotPath) {
      const { source, url, snapshotPath } = request.data
      const wanted = getKnowledgeSourceRelativePath(snapshotPath)
      const relativePath = reserveImportedFileRelativePath(wanted, false, reserved)
      await this.place(`${index}`, relativePath)
      return { type: 'url', data: { source, url, relativePath }, groupId }
    }
    if (request.type !== 'file') return request as CreateKnowledgeItem

    const { source, path: file, indexedPath } = request.data
    const wanted = getKnowledgeSourceRelativePath(file)
    const hasArtifact =
      Boolean(indexedPath) || needsProcessedArtifactReservation(this.base.fileProcessorId, wanted)
    const relativePath = reserveImportedFileRelativePath(wanted, hasArtifact, reserved)
    await this.place(`${index}`, relativePath)
    if (!indexedPath) return { type: 'file', data: { source, relativePath }, groupId }
    const indexedRelativePath = getProcessedMarkdownRelativePath(relativePath)
    await this.place(`${index}.md`, indexedRelativePath)
    return { type: 'file', data: { source, relativePath, indexedRelativePath }, groupId }
  }

  /** What has been put into its place, too: the add has failed. */
  async removePlaced(): Promise<void> {
    await Promise.all(this.placed.map((file) => fs.rm(file, { force: true })))
  }

  async clear(): Promise<void> {
    await fs.rm(this.folder, { recursive: true, force: true })
  }

  private async stage(source: string, name: string): Promise<void> {
    await refusePrivateFiles(source)
    await fs.mkdir(this.folder, { recursive: true })
    await copy(source, path.join(this.folder, name))
  }

  /** No item holds the place, so that whatever lies there was left behind. */
  private async place(name: string, relativePath: string): Promise<void> {
    const target = getKnowledgeBaseFilePath(this.base.id, relativePath)
    await fs.rm(target, { recursive: true, force: true })
    await untilFree(() => fs.rename(path.join(this.folder, name), target))
    this.placed.push(target)
  }
}

function assertSupportedKnowledgeFilePath(file: string): void {
  const ext = path.extname(file).toLowerCase()
  if (knowledgeSupportedFileExts.includes(ext)) return
  const reason = `Files of this kind can't be added to a knowledge base: ${path.basename(file)}`
  throw DataApiErrorFactory.validation({ path: [reason] }, reason)
}

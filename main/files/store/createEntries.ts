import fs from 'node:fs/promises'
import path from 'node:path'

import {
  type AbsoluteFilePath,
  canonicalizeAbsolutePath,
  type CleanupPolicy,
  type CreateInternalEntryInput,
  type EnsureExternalEntryInput,
  type FileEntry,
  splitFileName,
} from '@shared/data/file'
import { decodeIfPossible } from '@shared/utils/decodeIfPossible'
import { v7 } from 'uuid'

import { prepareAtomicCopy, prepareAtomicDownload } from '../../core/atomicFiles/atomicStreams'
import {
  commitOrAbort,
  type PreparedAtomicWrite,
  prepareAtomicWrite,
} from '../../core/atomicFiles/atomicWrite'
import { loggerService } from '../../core/logger'
import { fileEntryService } from '../../data/file/FileEntryService'
import { refuseLocalAddress } from '../../services/network/remoteAddress'
import { extensionOf } from '../../core/mimeTypes'
import { isMissing } from '../pathGuards'
import { blobPath, removeBlob, resolvePhysicalPath } from './blobs'

const logger = loggerService.withContext('FileManager')

// ---- kept copies --------------------------------------------------------------------------------------------------

interface NewContent {
  name: string
  ext: string | null
  prepare(target: string): Promise<PreparedAtomicWrite>
}

/** The bytes come first: a program that is killed in between leaves bytes without a row, never a row without bytes. */
export async function createInternal(input: CreateInternalEntryInput): Promise<FileEntry> {
  const { name, ext, prepare } = readSource(input)
  const id = v7()
  const file = blobPath(id, ext)
  const prepared = await prepare(file)
  try {
    await commitOrAbort(prepared)
  } catch (error) {
    await removeBlob(file, 'createInternal:metadata-failed')
    throw error
  }
  const { cleanupPolicy } = input
  const { size, contentHash } = prepared
  try {
    return fileEntryService.create({ id, origin: 'internal', name, ext, cleanupPolicy, size, contentHash })
  } catch (error) {
    logger.warn('createInternal: DB insert failed; unlinking physical file', { id }, error as Error)
    await removeBlob(file, 'createInternal:db-insert-failed')
    throw error
  }
}

function readSource(input: CreateInternalEntryInput): NewContent {
  switch (input.source) {
    case 'bytes': {
      const { name, ext, data } = input
      return { name, ext, prepare: (target) => prepareAtomicWrite(target, data) }
    }
    case 'base64': {
      const [, mime, payload] = /^data:([^;,]+);base64,([^\r\n]+)$/.exec(input.data) ?? []
      if (!mime || !payload) {
        throw new Error(
          'createInternal(base64): data URI is not in the expected `data:<mime>;base64,<payload>` form',
        )
      }
      const name = input.name ?? `Pasted ${new Date().toISOString().slice(0, 10)}`
      const prepare = (target: string) => prepareAtomicWrite(target, Buffer.from(payload, 'base64'))
      return { name, ext: extensionOf(mime), prepare }
    }
    case 'path':
      return {
        ...(nameOfKept(input.path) ?? nameOfPath(input.path)),
        prepare: (target) => prepareAtomicCopy(input.path, target),
      }
    case 'url':
      return {
        ...nameOfUrl(new URL(input.url)),
        prepare: (target) => prepareAtomicDownload(input.url, target, refuseLocalAddress),
      }
  }
}

/** The bytes of a kept file bear its id and not its name. */
function nameOfKept(file: string): Pick<FileEntry, 'name' | 'ext'> | undefined {
  const entry = fileEntryService.findById(path.parse(file).name)
  return entry && file === resolvePhysicalPath(entry) ? { name: entry.name, ext: entry.ext } : undefined
}

const nameOfPath = (file: string) => toEntryName(path.basename(file))

function nameOfUrl({ pathname, hostname }: URL) {
  const segment = pathname.split('/').findLast(Boolean)
  return toEntryName(segment ? decodeIfPossible(segment) : hostname)
}

/** Elsewhere than on Windows a backslash may stand in a name; an entry's name is shared by all systems. */
const toEntryName = (fileName: string) => splitFileName(fileName.replace(/[\\/\0]/g, '_'))

// ---- files that stay where they are -------------------------------------------------------------------------------

/** One entry a file, however often somebody links it and however the path is spelled. */
export async function ensureExternal({
  externalPath,
  cleanupPolicy,
}: EnsureExternalEntryInput): Promise<FileEntry> {
  const canonical = canonicalizeAbsolutePath(externalPath)
  const known = fileEntryService.findByExternalPath(canonical)
  if (known) return upgradeCleanupPolicyIfNeeded(known, cleanupPolicy)
  await fs.stat(canonical)
  const peers = fileEntryService.findCaseInsensitivePeers(canonical)
  const peer = peers.length > 0 ? await findSameFile(canonical, peers) : undefined
  if (peer) return upgradeCleanupPolicyIfNeeded(peer, cleanupPolicy)
  return fileEntryService.create({
    origin: 'external',
    ...nameOfPath(canonical),
    cleanupPolicy,
    externalPath: canonical,
  })
}

/** Among entries whose paths differ from this one in letter case alone; only the disk knows what that means. */
async function findSameFile(file: AbsoluteFilePath, peers: FileEntry[]): Promise<FileEntry | undefined> {
  const realPath = await fs.realpath(file)
  for (const peer of peers) {
    if (peer.origin !== 'external' || (await realPathOrNone(peer.externalPath)) !== realPath) continue
    const current = fileEntryService.findById(peer.id)
    const outcome = current ? 'reused' : 'deleted meanwhile'
    logger.info(`ensureExternal: case-insensitive peer ${outcome}, real paths confirm the same file`, {
      id: peer.id,
    })
    return current ?? undefined
  }
  const list = peers.map((peer) => `${peer.id}=${peer.origin === 'external' ? peer.externalPath : ''}`)
  throw new Error(
    `ensureExternal: case-collision with existing entries for ${file}, which is another file: ${list.join(', ')}`,
  )
}

async function realPathOrNone(file: string): Promise<string | undefined> {
  try {
    return await fs.realpath(file)
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

/** Somebody wants to keep the file; a policy is never lowered again. */
function upgradeCleanupPolicyIfNeeded(entry: FileEntry, wanted: CleanupPolicy): FileEntry {
  if (wanted !== 'manual' || entry.cleanupPolicy === 'manual') return entry
  return fileEntryService.update(entry.id, { cleanupPolicy: 'manual' })
}

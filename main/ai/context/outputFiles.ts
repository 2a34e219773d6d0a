import type { FileEntry } from '@shared/data/file'
import type { PersistedBlobRef } from '@shared/data/message'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { fileEntryService } from '../../data/file/FileEntryService'
import { computeVfsFilename } from './Offloader'

const logger = loggerService.withContext('PersistedToolOutputs')

/** Long outputs of tools as kept files. They go when no message refers to them any more. */

const NAME = /^vfs_[\da-f]{16}$/
const writing = new KeyedMutex()

interface StoredOutput {
  entry: FileEntry
  vfsFilename: string
}

/** The same text is kept once. */
export async function persistToolOutputText(text: string): Promise<StoredOutput> {
  const { vfsFilename, contentHash } = await computeVfsFilename(text)
  return writing.runExclusive(contentHash, async () => {
    const files = application.get('FileManager')
    const known = files.findInternalByContentHash(contentHash).find(isToolOutputBlobEntry)
    if (known) return { entry: known, vfsFilename }
    const entry = await files.createInternalEntry({
      source: 'bytes',
      data: Buffer.from(text),
      name: vfsFilename.replace(/\.txt$/, ''),
      ext: 'txt',
      cleanupPolicy: 'delete_when_unreferenced',
    })
    return { entry, vfsFilename }
  })
}

const isToolOutputBlobEntry = ({ origin, name, ext, cleanupPolicy }: FileEntry): boolean =>
  origin === 'internal' && NAME.test(name) && ext === 'txt' && cleanupPolicy === 'delete_when_unreferenced'

/** A message may have been made elsewhere: what it refers to must be an output, not any other file of the user. */
function findOutputEntry(fileEntryId: string): FileEntry | undefined {
  const entry = fileEntryService.findById(fileEntryId)
  return entry && isToolOutputBlobEntry(entry) ? entry : undefined
}

export function resolveOwnedBlobPath({ fileEntryId }: Pick<PersistedBlobRef, 'fileEntryId'>): string | null {
  if (!findOutputEntry(fileEntryId)) {
    logger.warn('persisted output entry missing or not a tool-output blob; skipping its path', {
      fileEntryId,
    })
    return null
  }
  return application.get('FileManager').getPhysicalPath(fileEntryId)
}

/** What is left of it where the file is gone. */
export async function readOutputText(blob: PersistedBlobRef): Promise<string> {
  const { fileEntryId, head, tail, totalChars } = blob
  try {
    if (!findOutputEntry(fileEntryId)) throw new Error('There is no such output')
    return (await application.get('FileManager').read(fileEntryId, { encoding: 'text' })).content
  } catch (error) {
    logger.warn('persisted tool output unavailable, serving excerpt', { fileEntryId, error })
    const note = `[persisted output no longer available — showing excerpt of ${totalChars} chars]`
    return [head, note, tail].join('\n\n')
  }
}

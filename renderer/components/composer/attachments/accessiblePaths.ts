import {
  type AbsoluteFilePath,
  canonicalizeAbsolutePath,
  createFilePathHandle,
  type PhysicalFileMetadata,
  toFileUrl,
} from '@shared/data/file'
import type { FilePart } from '@shared/data/message'
import { FILE_IPC_BATCH_SIZE } from '@shared/ipc/file'

import { ipcApi } from '@renderer/services/ipcApi'

import { withComposerFilePartMeta } from '../messageParts'
import type { ComposerAttachment } from './attachment'

/** The folder in which the reader of a message finds the file by itself; null when it needs a copy. */
export function findAccessibleBasePath(filePath: string, accessiblePaths: readonly string[]): string | null {
  const file = normalize(filePath)
  if (file === null) return null
  for (const accessible of accessiblePaths) {
    const base = normalize(accessible)
    if (base === null) continue
    const [fileKey, baseKey] = [keyOf(file), keyOf(base)]
    if (fileKey === baseKey || fileKey.startsWith(`${baseKey.replace(/\/$/, '')}/`)) return base
  }
  return null
}

function normalize(path: string): string | null {
  try {
    return canonicalizeAbsolutePath(path).replaceAll('\\', '/')
  } catch {
    // Such as a path in a network, which has no one spelling.
    return null
  }
}

/** Windows doesn't tell letters by their case. */
const keyOf = (path: string): string => (/^[A-Z]:/.test(path) ? path.toLowerCase() : path)

/** The parts of a message that name files where they lie, in their order. */
export async function referToFiles(attachments: readonly ComposerAttachment[]): Promise<FilePart[]> {
  const paths = attachments.map(({ path }) => canonicalizeAbsolutePath(path))
  const metadata = await readMetadata(paths)
  return attachments.map((attachment, index) => {
    const path = paths[index]!
    const found = metadata[path]
    if (found?.kind !== 'file') throw new Error(`Agent workspace reference is not a file: ${attachment.path}`)
    const filename = attachment.origin_name || attachment.name
    return withComposerFilePartMeta(
      { type: 'file', url: toFileUrl(path), mediaType: found.mime, filename },
      attachment,
    )
  })
}

async function readMetadata(
  paths: readonly AbsoluteFilePath[],
): Promise<Record<string, PhysicalFileMetadata | null>> {
  const batches = Array.from({ length: Math.ceil(paths.length / FILE_IPC_BATCH_SIZE) }, (_, index) =>
    paths.slice(index * FILE_IPC_BATCH_SIZE, (index + 1) * FILE_IPC_BATCH_SIZE),
  )
  const answers = await Promise.all(
    batches.map((batch) =>
      ipcApi.request('file.batch_get_metadata', {
        items: batch.map((path) => ({ key: path, handle: createFilePathHandle(path) })),
      }),
    ),
  )
  return Object.assign({}, ...answers) as Record<string, PhysicalFileMetadata | null>
}

import type { CleanupPolicy } from '@shared/data/file'
import type { LogoInput } from '@shared/data/provider'
import type { LogoImageInput } from '@shared/ipc/logo'

import { application } from '../core/application'
import { loggerService } from '../core/logger'

const logger = loggerService.withContext('EntityImage')

/**
 * Keeps the picture of a record: a WebP that a page has prepared. `bind` makes the record know the new file; when
 * that fails, the file goes again.
 */
export async function withCreatedImageEntry<Result>(
  data: Uint8Array<ArrayBuffer>,
  cleanupPolicy: CleanupPolicy,
  bind: (fileId: string) => Result | Promise<Result>,
): Promise<Result> {
  if (!isWebp(data)) throw new Error('The picture is no WebP')
  const files = application.get('FileManager')
  const { id } = await files.createInternalEntry({
    source: 'bytes',
    data,
    name: 'image',
    ext: 'webp',
    cleanupPolicy,
  })
  try {
    return await bind(id)
  } catch (error) {
    await files
      .permanentDelete(id)
      .catch((failure: unknown) =>
        logger.error(`Failed to delete orphaned file_entry ${id} after bind failure`, failure),
      )
    throw error
  }
}

/** A logo is a new picture, one of the catalogue, or the usual one. `bind` makes the record know it. */
export async function bindLogoImage(
  image: LogoImageInput,
  bind: (logo: LogoInput) => unknown,
): Promise<void> {
  if (image.kind !== 'image') return void bind(image)
  await withCreatedImageEntry(image.data, 'delete_when_unreferenced', (fileId) =>
    bind({ kind: 'file', fileId }),
  )
}

const isWebp = (data: Uint8Array): boolean =>
  /^RIFF.{4}WEBP$/s.test(
    Buffer.from(data.buffer, data.byteOffset, Math.min(data.length, 12)).toString('latin1'),
  )

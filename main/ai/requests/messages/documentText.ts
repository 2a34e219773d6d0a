import { FILE_TYPE, getFileTypeByExt } from '@shared/data/file'

import { application } from '../../../core/application'
import { DocumentError, isDocument, readDocument } from '../../../files/documents/readDocument'
import { decodeTextBufferIfText, decodeTextWithAutoEncoding } from '../../../files/textDecoding'

const CACHE_TTL_MS = 60 * 60 * 1000

/** What reading a file has brought; a fault is remembered too, since it takes as long to find. */
type Outcome = { text: string | null } | { fault: DocumentError['fault'] }

/**
 * The text of a stored file: empty when there are no words in it, null when it holds no text at all. A damaged or
 * locked document is a `DocumentError`, whose message tells why. Pages of one file are asked for one after the other.
 */
export async function extractDocumentText(
  fileEntryId: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<string | null> {
  const files = application.get('FileManager')
  const cache = application.get('CacheService')
  const { mtime, size } = await files.getVersion(fileEntryId)
  const key = `doc-extraction:${fileEntryId}:${mtime}:${size}`
  let outcome = cache.get<Outcome>(key)
  if (!outcome) {
    signal?.throwIfAborted()
    const { ext } = files.getById(fileEntryId)
    outcome = await extract(ext ?? '', () => files.read(fileEntryId, { encoding: 'binary' }), signal)
    cache.set(key, outcome, CACHE_TTL_MS)
  }
  if ('fault' in outcome) throw new DocumentError(outcome.fault)
  return outcome.text
}

async function extract(
  ext: string,
  read: () => Promise<{ content: Uint8Array }>,
  signal?: AbortSignal,
): Promise<Outcome> {
  try {
    return { text: await textOfBytes((await read()).content, ext, signal) }
  } catch (error) {
    if (error instanceof DocumentError) return { fault: error.fault }
    throw error
  }
}

/** A model reads HTML and tables of plain text as they were written. */
const AS_WRITTEN = new Set(['html', 'htm', 'csv', 'tsv'])

export async function textOfBytes(
  bytes: Uint8Array,
  extension: string,
  signal?: AbortSignal,
): Promise<string | null> {
  const ext = extension.toLowerCase()
  if (isDocument(ext) && !AS_WRITTEN.has(ext)) {
    try {
      return await readDocument(bytes, { ext, signal })
    } catch (error) {
      if (error instanceof DocumentError && error.fault === 'empty') return ''
      throw error
    }
  }
  const isText = getFileTypeByExt(ext) === FILE_TYPE.TEXT
  const text = await (isText ? decodeTextWithAutoEncoding(bytes) : decodeTextBufferIfText(bytes))
  return text && text.trim()
}

import { application } from '../../../core/application'
import { extractPdfText } from '../../../files/pdf/extractPdfText'
import { decodeTextBufferIfText } from '../../../files/textDecoding'

const CACHE_TTL_MS = 60 * 60 * 1000

/** The text of a stored file; null when there is none in it. Pages of one file are asked for one after the other. */
export async function extractDocumentText(
  fileEntryId: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<string | null> {
  const files = application.get('FileManager')
  const cache = application.get('CacheService')
  const { mtime, size } = await files.getVersion(fileEntryId)
  const key = `doc-extraction:${fileEntryId}:${mtime}:${size}`
  const known = cache.get<{ text: string | null }>(key)
  if (known) return known.text
  signal?.throwIfAborted()
  const { content } = await files.read(fileEntryId, { encoding: 'binary' })
  const isPdf = files.getById(fileEntryId).ext?.toLowerCase() === 'pdf'
  const text = isPdf ? await extractPdfText(content) : await decodeTextBufferIfText(content)
  cache.set(key, { text: text && text.trim() }, CACHE_TTL_MS)
  return text && text.trim()
}

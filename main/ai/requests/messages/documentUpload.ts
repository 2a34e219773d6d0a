import { z } from 'zod'

import type { FilePart } from '@shared/data/message'
import { KnownError } from '@shared/errors/failureKinds'
import { parseJSON } from '@shared/utils/parseJson'

import { hideKeys } from '../../core/hideKeys'
import type { QuorDocumentUpload } from '../../providers/request/documents'
import { parseDataUrl } from './dataUrl'

const QUOR_TEMP_DOCUMENT_CLIENT = 'zentri-studio'
const PDF = 'application/pdf'

const AnswerSchema = z.object({ file_id: z.string().min(1) })

/** Puts a document where the gateway keeps it for a while. The request that follows only names it. */
export async function uploadQuorTempDocument(
  part: FilePart,
  { baseURL, apiKey, fetch: send = fetch }: QuorDocumentUpload,
  signal?: AbortSignal,
): Promise<FilePart> {
  const { mediaType: type = PDF, data } = parseDataUrl(part.url)!
  const form = new FormData()
  form.set('file', new Blob([Buffer.from(data, 'base64')], { type }), part.filename ?? 'document.pdf')
  const response = await send(`${baseURL.replace(/\/v1$/, '')}/api/v1/files/document`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${apiKey}`, 'X-Quor-Client': QUOR_TEMP_DOCUMENT_CLIENT },
    body: form,
    signal,
  })
  const body = await response.text()
  if (!response.ok) {
    const message = body || `Quor temporary document upload failed: ${response.status}`
    throw hideKeys(new KnownError('service', message), { apiKey })
  }
  const answer = AnswerSchema.safeParse(parseJSON(body))
  if (!answer.success) throw new Error('Quor temporary document upload returned no file ID')
  const { file_id: id } = answer.data
  return { ...part, url: id, mediaType: PDF, providerReference: { openai: id } }
}

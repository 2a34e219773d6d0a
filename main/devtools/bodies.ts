import { getErrorMessage } from '@shared/utils/errorMessage'

import { redactBody } from './redact'

export interface CapturedBody {
  text?: string
  contentType?: string
  size?: number
  truncated?: true
  /** Why there is no text. */
  note?: string
}

/** Characters kept of a body. */
export const BODY_LIMIT = 64 * 1024

export const isTextLike = (contentType?: string): boolean =>
  !contentType || /^text\/|json|xml|javascript|x-www-form-urlencoded|event-stream/i.test(contentType)

export function textBody(
  text: string,
  contentType?: string,
  size = text.length,
  isCut = false,
): CapturedBody {
  const truncated = isCut || text.length > BODY_LIMIT
  return {
    text: redactBody(text.slice(0, BODY_LIMIT), contentType),
    contentType,
    size,
    ...(truncated && { truncated }),
  }
}

/** What the options of a request hold. */
export function captureBody(body: unknown, contentType?: string): CapturedBody | undefined {
  if (body === undefined || body === null) return undefined
  if (typeof body === 'string') return textBody(body, contentType)
  if (body instanceof URLSearchParams) return textBody(body.toString(), 'application/x-www-form-urlencoded')
  if (body instanceof FormData)
    return textBody(JSON.stringify(Object.fromEntries(body)), contentType ?? 'multipart/form-data')
  if (body instanceof Blob)
    return {
      contentType: contentType ?? body.type,
      size: body.size,
      note: 'Blob request body is not captured.',
    }
  if (body instanceof ArrayBuffer || ArrayBuffer.isView(body)) return binaryBody(toBuffer(body), contentType)
  if (body instanceof ReadableStream) return { contentType, note: 'Streaming request body is not captured.' }
  return textBody(`${body as string}`, contentType)
}

export const toBuffer = (bytes: ArrayBuffer | ArrayBufferView): Buffer =>
  ArrayBuffer.isView(bytes)
    ? Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    : Buffer.from(bytes)

function binaryBody(bytes: Buffer, contentType?: string): CapturedBody {
  if (contentType && isTextLike(contentType)) return textBody(bytes.toString(), contentType, bytes.length)
  return { contentType, size: bytes.length, note: 'Binary request body is not captured.' }
}

/** Reads the clone of a request or answer, and no more of it than is kept. */
export async function readWebBody(
  { body }: Pick<Response, 'body'>,
  contentType: string | undefined,
  emptyNote: string,
): Promise<CapturedBody> {
  if (!body) return { contentType, note: emptyNote }
  const reader = body.getReader()
  const decoder = new TextDecoder()
  let text = ''
  let hasEnded = false
  try {
    while (text.length < BODY_LIMIT && !hasEnded) {
      const { done, value } = await reader.read()
      hasEnded = done
      text += done ? decoder.decode() : decoder.decode(value, { stream: true })
    }
    if (!hasEnded) reader.cancel().catch(() => {}) // Its owner reads on, and we have enough.
  } finally {
    reader.releaseLock()
  }
  const isCut = !hasEnded || text.length > BODY_LIMIT
  const kept = text.slice(0, BODY_LIMIT)
  return textBody(kept, contentType, kept.length, isCut)
}

/** For what may fail without harm to the request. */
export const noteOf = (error: unknown, contentType?: string): CapturedBody => ({
  contentType,
  note: getErrorMessage(error),
})

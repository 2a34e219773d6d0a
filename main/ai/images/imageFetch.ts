import type { FetchFunction } from '@ai-sdk/provider-utils'
import { isRecord } from '@shared/utils/isRecord'

/**
 * The SDK refuses an answer whose pictures come as addresses where it expects Base64. Many services answer so, so an
 * address goes through in that place, and `loadImage` tells them apart.
 */
export const acceptAnyImages =
  (ask: FetchFunction = fetch): FetchFunction =>
  async (input, init) => {
    const response = await ask(input, init)
    if (!response.ok || !/json/.test(response.headers.get('content-type') ?? '')) return response
    const text = await response.text()
    return new Response(withAddressesAsContent(text), {
      status: response.status,
      headers: withoutLength(response.headers),
    })
  }

function withAddressesAsContent(text: string): string {
  let answer: unknown
  try {
    answer = JSON.parse(text)
  } catch {
    return text // Whoever asked says what is wrong with it.
  }
  if (!isRecord(answer) || !Array.isArray(answer['data'])) return text
  const data = answer['data'].map((item: unknown) =>
    isRecord(item) && typeof item['url'] === 'string' && !item['b64_json']
      ? { ...item, b64_json: item['url'] }
      : item,
  )
  return JSON.stringify({ ...answer, data })
}

function withoutLength(headers: Headers): Headers {
  const others = new Headers(headers)
  for (const name of ['content-length', 'content-encoding']) others.delete(name)
  return others
}

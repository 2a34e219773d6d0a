import type { ImageModelV4File } from '@ai-sdk/provider'
import { isRecord, recordsOf } from '@shared/utils/isRecord'

/** Pictures as texts, on their way to services and back: addresses, data URLs, Base64. */

export function fileToDataUrl(file: ImageModelV4File): string {
  if (file.type === 'url') return file.url
  const { data, mediaType } = file
  if (typeof data === 'string' && /^data:.*,/s.test(data.slice(0, 200))) return data
  return toDataUrl(
    typeof data === 'string' ? data : Buffer.from(data).toString('base64'),
    mediaType || undefined,
  )
}

/** The picture to work on, when there is one. */
export const firstFile = ({ files = [] }: { files?: readonly ImageModelV4File[] }): string | undefined =>
  files[0] && fileToDataUrl(files[0])

export const toDataUrl = (base64: string, mediaType = 'image/png'): string =>
  `data:${mediaType};base64,${base64}`

/** For forms; `fetch` reads data URLs as well. */
export const toBlob = async (file: ImageModelV4File): Promise<Blob> =>
  (await fetch(fileToDataUrl(file))).blob()

/** An answer in the form of OpenAI's images endpoint. */
export function parseOpenAIImageResults(body: unknown): string[] {
  return recordsOf(isRecord(body) ? body['data'] : undefined).flatMap((item) => {
    if (typeof item['url'] === 'string') return item['url']
    const base64 = [item['b64_json'], item['base64_json']].find((value) => typeof value === 'string')
    return base64 === undefined ? [] : toDataUrl(base64)
  })
}

/** An answer in the form of OpenAI's Responses; some services put addresses into its text. */
export function parseResponsesApiOutput(body: unknown): string[] {
  const output = isRecord(body) ? body['output'] : undefined
  return recordsOf(Array.isArray(output) ? output : [output]).flatMap((entry) => {
    const { message } = entry
    const content = entry['content'] ?? (isRecord(message) ? message['content'] : undefined)
    return recordsOf(content).flatMap(({ image, text }) => {
      if (typeof image === 'string' && image) return image
      return typeof text === 'string' ? (text.match(/https?:\/\/[^\s<>"')\]]+/g) ?? []) : []
    })
  })
}

/** The texts among them that hold something. */
export const textsOf = (values: readonly unknown[]): string[] =>
  values.filter((value): value is string => typeof value === 'string' && value !== '')

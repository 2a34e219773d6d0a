import { createFilePathHandle, fileUrlToPath } from '@shared/data/file'

import { ipcApi } from '../ipcApi'

export function blobToDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => {
      if (typeof reader.result === 'string') resolve(reader.result)
      else reject(new Error('Failed to encode image blob'))
    }
    reader.onerror = () => reject(reader.error ?? new Error('Failed to read image blob'))
    reader.readAsDataURL(blob)
  })
}

/** The picture behind a data URL, a "file://" address or an address of the web. */
export async function getImageBlobFromSource(source: string): Promise<Blob> {
  if (source.startsWith('data:')) return decodeDataUrl(source)
  if (source.startsWith('file://')) {
    const handle = createFilePathHandle(fileUrlToPath(source))
    const options = { mode: 'full', encoding: 'binary' } as const
    const { content, mime } = await ipcApi.request('file.read', { handle, options })
    return new Blob([content], { type: mime })
  }
  return (await fetch(source)).blob()
}

function decodeDataUrl(url: string): Blob {
  const comma = url.indexOf(',')
  const header = url.slice('data:'.length, comma)
  const type = header.split(';', 1)[0]!.trim()
  if (comma < 0 || !type) throw new Error('Invalid image data URL')
  const payload = url.slice(comma + 1)
  const bytes = header.includes(';base64')
    ? Uint8Array.from(atob(payload), (character) => character.charCodeAt(0))
    : decodeDataUrlBytes(payload)
  return new Blob([bytes], { type })
}

/** "%3C" is one byte; everything else, a lone "%" too, stands for itself in UTF-8. */
export function decodeDataUrlBytes(payload: string): Uint8Array<ArrayBuffer> {
  const pieces = payload.split(/(%[\da-f]{2})/i)
  const encoder = new TextEncoder()
  const bytes = pieces.flatMap((piece, index) =>
    index % 2 ? [Number.parseInt(piece.slice(1), 16)] : [...encoder.encode(piece)],
  )
  return new Uint8Array(bytes)
}

import { deflateRawSync } from 'node:zlib'

import type { HandlersOf } from '@shared/ipc/define'
import type { diagramRoutes } from '@shared/ipc/diagram'

const TIMEOUT_MS = 30_000
const MAX_BYTES = 8 * 1024 ** 2
const PLAIN = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'
const PLANTUML = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_'

/** The server reads the source from the address: compressed, and written with an alphabet of its own. */
export function getPlantUMLImageUrl(server: string, format: 'svg' | 'png', source: string): string {
  const base = URL.parse(server)
  if (!base || !/^https?:$/.test(base.protocol)) throw new Error(`Not the address of a server: ${server}`)
  const code = deflateRawSync(source)
    .toString('base64')
    .replace(/=+$/, '')
    .replace(/./g, (letter) => PLANTUML[PLAIN.indexOf(letter)]!)
  return `${base.origin}${base.pathname.replace(/\/+$/, '')}/${format}/${code}`
}

async function drawPlantUml(server: string, source: string) {
  const url = getPlantUMLImageUrl(server, 'svg', source)
  const answer = await fetch(url, { signal: AbortSignal.timeout(TIMEOUT_MS) }).catch((error: Error) => {
    throw new Error(`The PlantUML server can't be reached (${server})`, { cause: error })
  })
  const { status, statusText, ok } = answer
  if (!ok) {
    await answer.body?.cancel()
    return { status, statusText, svg: '' }
  }
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of answer.body ?? []) {
    size += chunk.length
    if (size > MAX_BYTES) throw new Error('The picture of the PlantUML server is too large')
    chunks.push(chunk)
  }
  return { status, statusText, svg: Buffer.concat(chunks).toString() }
}

export const diagramHandlers: HandlersOf<typeof diagramRoutes> = {
  'diagram.draw_plantuml': ({ server, source }) => drawPlantUml(server, source),
}

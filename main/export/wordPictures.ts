import { readFileSync, statSync } from 'node:fs'
import { pathToFileURL } from 'node:url'

import { imageSize } from 'image-size'
import type { Root } from 'mdast'

import { forEachNode } from '../../shared/markdown/forEachNode.ts'

export interface WordPicture {
  type: 'png' | 'jpg' | 'gif' | 'bmp'
  data: Buffer
  width: number
  height: number
}

/** The pictures of a text that lie on this computer, by their addresses. */
export async function readPictures(text: Root, sourcePath?: string): Promise<Map<string, WordPicture>> {
  const addresses = new Set<string>()
  forEachNode(text, (node) => {
    if (node.type === 'image') addresses.add(node.url)
  })
  const pictures = new Map<string, WordPicture>()
  // One after the other: an open photo takes 200 MB.
  for (const address of addresses) {
    const data = readFile(address, sourcePath)
    const picture = data && (await toWordPicture(data))
    if (picture) pictures.set(address, picture)
  }
  return pictures
}

function readFile(address: string, sourcePath?: string): Buffer | undefined {
  try {
    const base = sourcePath && pathToFileURL(sourcePath)
    const url = new URL(address, base)
    // A model may have written the address. Devices never end, and other computers learn who asks them.
    if (url.protocol === 'file:') return !url.host && statSync(url).isFile() ? readFileSync(url) : undefined
    const [, data] = url.protocol === 'data:' ? (/;base64,(.*)$/s.exec(url.href) ?? []) : []
    return data === undefined ? undefined : Buffer.from(data, 'base64')
  } catch {
    return undefined // It has gone, or never was there: its name stands in its place.
  }
}

const TYPES: Record<string, WordPicture['type']> = { png: 'png', jpg: 'jpg', gif: 'gif', bmp: 'bmp' }

async function toWordPicture(data: Buffer): Promise<WordPicture | undefined> {
  try {
    const { type: kind = '', width, height, orientation = 1 } = imageSize(data)
    const type = TYPES[kind]
    if (type && orientation === 1) return { type, data, width, height }
    return width * height > MOST_PIXELS ? undefined : await drawAnew(data, type === 'jpg' ? 'jpg' : 'png')
  } catch {
    return undefined // No picture, whatever its name says.
  }
}

const MOST_PIXELS = 150_000_000
/** On paper nobody sees more. */
const MOST_WIDE = 2000

/** Word shows neither those of the web and drawings, nor which way the photo of a phone is up. */
async function drawAnew(bytes: Buffer, type: 'jpg' | 'png'): Promise<WordPicture> {
  const { createCanvas, loadImage } = await import('@napi-rs/canvas')
  const image = await loadImage(bytes)
  const { width, height } = image
  const scale = Math.min(1, MOST_WIDE / Math.max(width, height))
  const canvas = createCanvas(Math.ceil(width * scale), Math.ceil(height * scale))
  canvas.getContext('2d').drawImage(image, 0, 0, canvas.width, canvas.height)
  const data = await (type === 'jpg' ? canvas.encode('jpeg') : canvas.encode('png'))
  return { type, data, width, height }
}

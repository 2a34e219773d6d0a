import { readFileSync } from 'node:fs'
import path from 'node:path'

import { createCanvas, loadImage } from '@napi-rs/canvas'

const logo = path.resolve(import.meta.dirname, '../../renderer/windows/main/logo.svg')

/** The logo in a circle, as sharp as it is large. */
export async function drawIcon(size: number): Promise<Buffer> {
  const drawing = readFileSync(logo, 'utf8').replace('<svg ', `<svg width="${size}" height="${size}" `)
  const canvas = createCanvas(size, size)
  const context = canvas.getContext('2d')
  context.arc(size / 2, size / 2, size / 2, 0, 2 * Math.PI)
  context.clip()
  context.drawImage(await loadImage(Buffer.from(drawing)), 0, 0)
  return canvas.encode('png')
}

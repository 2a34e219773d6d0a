import { parentPort, workerData } from 'node:worker_threads'

import { createCanvas, loadImage } from '@napi-rs/canvas'

import type { PictureLimits } from './fitPicture.ts'

/** Makes a smaller JPEG of one picture, in a thread of its own: a photo takes half a second. */

const QUALITY = 85
/** What is still too much gets so much smaller at each try. */
const STEP = 0.7

const { bytes, limits } = workerData as { bytes: Uint8Array; limits: PictureLimits }
const image = await loadImage(bytes)
let scale = Math.min(1, limits.side / Math.max(image.width, image.height))
for (;;) {
  const width = Math.max(1, Math.round(image.width * scale))
  const height = Math.max(1, Math.round(image.height * scale))
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  // A JPEG has nothing that is transparent.
  context.fillStyle = 'white'
  context.fillRect(0, 0, width, height)
  context.drawImage(image, 0, 0, width, height)
  const smaller = await canvas.encode('jpeg', QUALITY)
  if (smaller.length <= limits.bytes) {
    parentPort!.postMessage(smaller)
    break
  }
  scale *= STEP
}

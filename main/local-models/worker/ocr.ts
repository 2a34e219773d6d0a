import fs from 'node:fs/promises'

import { createCanvas, type Image, loadImage } from '@napi-rs/canvas'

import { floats, openModel, type Session } from './onnx.ts'
import type { OcrModelPaths } from './orders.ts'
import { findTextBoxes, readCharacters, sortIntoLines, type TextBox } from './textBoxes.ts'

/** One model finds where text stands, the other reads it there. */
interface Models {
  paths: OcrModelPaths
  detection: Session
  recognition: Session
  dictionary: readonly string[]
}

let models: Models | undefined

async function openModels(bindingPath: string, paths: OcrModelPaths): Promise<Models> {
  if (models?.paths.detection === paths.detection) return models
  const dictionary = (await fs.readFile(paths.dictionary, 'utf8')).split('\n')
  models = {
    paths,
    dictionary,
    detection: openModel(bindingPath, paths.detection),
    recognition: openModel(bindingPath, paths.recognition),
  }
  return models
}

/** Larger pictures are made smaller, for a letter of the usual size is still read then. */
const MOST_PIXELS_A_SIDE = 1920
/** Both models halve their input five times. */
const GRID = 32
const LINE_HEIGHT = 48
const LEAST_LINE_WIDTH = 320
/** What the model itself takes for a guess. */
const LEAST_CONFIDENCE = 0.5

export async function recognizeText(
  bindingPath: string,
  paths: OcrModelPaths,
  file: string,
): Promise<string> {
  const { detection, recognition, dictionary } = await openModels(bindingPath, paths)
  const image = await loadImage(file)
  const read = findText(detection, image).flatMap((box) => {
    const { text, confidence } = readLine(recognition, dictionary, image, box)
    return text.trim() && confidence >= LEAST_CONFIDENCE ? [{ box, text: text.trim() }] : []
  })
  return sortIntoLines(read)
    .map((line) => line.map(({ text }) => text).join(' '))
    .join('\n')
}

function findText(session: Session, image: Image): TextBox[] {
  const scale = Math.min(1, MOST_PIXELS_A_SIDE / Math.max(image.width, image.height))
  const [width, height] = [image.width, image.height].map((side) =>
    Math.max(GRID, Math.round((side * scale) / GRID) * GRID),
  ) as [number, number]
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  context.fillStyle = 'white' // What shines through is paper.
  context.fillRect(0, 0, width, height)
  context.drawImage(image, 0, 0, width, height)
  const pixels = context.getImageData(0, 0, width, height).data
  const input = toInput(pixels, width, { mean: [0.485, 0.456, 0.406], deviation: [0.229, 0.224, 0.225] })
  return findTextBoxes(run(session, input, [1, 3, height, width]).data, width, height).map((box) => ({
    x: (box.x * image.width) / width,
    y: (box.y * image.height) / height,
    width: (box.width * image.width) / width,
    height: (box.height * image.height) / height,
    angle: box.angle,
  }))
}

function readLine(session: Session, dictionary: readonly string[], image: Image, box: TextBox) {
  const scale = LINE_HEIGHT / box.height
  const textWidth = Math.max(1, Math.round(box.width * scale))
  const width = Math.max(LEAST_LINE_WIDTH, textWidth)
  const canvas = createCanvas(textWidth, LINE_HEIGHT)
  const context = canvas.getContext('2d')
  context.fillStyle = 'white'
  context.fillRect(0, 0, textWidth, LINE_HEIGHT)
  // The line lies straight in its own picture.
  context.translate(textWidth / 2, LINE_HEIGHT / 2)
  context.scale(scale, scale)
  context.rotate(-box.angle)
  context.drawImage(image, -box.x, -box.y)
  const pixels = context.getImageData(0, 0, textWidth, LINE_HEIGHT).data
  const input = toInput(pixels, textWidth, { mean: [0.5, 0.5, 0.5], deviation: [0.5, 0.5, 0.5], width })
  const { data, dims } = run(session, input, [1, 3, LINE_HEIGHT, width])
  return readCharacters(data, dims.at(-1)!, dictionary)
}

function run(session: Session, input: Float32Array, dims: number[]) {
  const output = session.outputMetadata[0]!.name
  const outputs = session.run(
    { [session.inputMetadata[0]!.name]: floats(input, dims) },
    { [output]: null },
    {},
  )
  return outputs[output]!
}

/** One color after another, blue first, as the models have learned it; to the right of the picture stands nothing. */
function toInput(
  pixels: Uint8ClampedArray,
  pictureWidth: number,
  { mean, deviation, width = pictureWidth }: { mean: number[]; deviation: number[]; width?: number },
): Float32Array {
  const height = pixels.length / 4 / pictureWidth
  const input = new Float32Array(3 * width * height)
  for (let color = 0; color < 3; color++) {
    const [middle, spread] = [mean[color]!, deviation[color]!]
    for (let y = 0; y < height; y++) {
      for (let x = 0; x < pictureWidth; x++) {
        const value = pixels[(y * pictureWidth + x) * 4 + 2 - color]! / 255
        input[(color * height + y) * width + x] = (value - middle) / spread
      }
    }
  }
  return input
}

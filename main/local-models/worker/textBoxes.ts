/** A piece of text in a picture: its middle, its size along the line and across it, and how the line is turned. */
export interface TextBox {
  x: number
  y: number
  width: number
  height: number
  /** In radians, clockwise. */
  angle: number
}

const LEAST_PROBABILITY = 0.3
const LEAST_MEAN_PROBABILITY = 0.6
const LEAST_SIDE = 3
/** The model marks the core of a line only. */
const GROWTH = 1.6
/** Of shorter pieces nobody can tell how they are turned. */
const LEAST_RATIO_TO_TURN = 2

/** Where the model saw text: the probabilities of all pixels, put together to pieces that touch. */
export function findTextBoxes(probabilities: Float32Array, width: number, height: number): TextBox[] {
  const seen = new Uint8Array(width * height)
  const boxes: TextBox[] = []
  for (let start = 0; start < seen.length; start++) {
    if (seen[start] || probabilities[start]! < LEAST_PROBABILITY) continue
    const pixels = [start]
    seen[start] = 1
    // What is found on the way is looked at as well.
    for (let next = 0; next < pixels.length; next++) {
      const at = pixels[next]!
      const x = at % width
      const neighbours = [x > 0 ? at - 1 : at, x < width - 1 ? at + 1 : at, at - width, at + width]
      for (const neighbour of neighbours) {
        if (seen[neighbour] !== 0 || probabilities[neighbour]! < LEAST_PROBABILITY) continue
        seen[neighbour] = 1
        pixels.push(neighbour)
      }
    }
    const mean = pixels.reduce((sum, at) => sum + probabilities[at]!, 0) / pixels.length
    if (mean < LEAST_MEAN_PROBABILITY) continue
    const box = surround(pixels, width)
    if (Math.min(box.width, box.height) >= LEAST_SIDE) boxes.push(grow(box))
  }
  return boxes
}

/** The rectangle around the pixels, turned as they lie. */
function surround(pixels: readonly number[], pictureWidth: number): TextBox {
  const points = pixels.map((at) => ({ x: at % pictureWidth, y: Math.floor(at / pictureWidth) }))
  const mean = (read: (point: { x: number; y: number }) => number) =>
    points.reduce((sum, point) => sum + read(point), 0) / points.length
  const [middleX, middleY] = [mean(({ x }) => x), mean(({ y }) => y)]
  const xx = mean(({ x }) => (x - middleX) ** 2)
  const yy = mean(({ y }) => (y - middleY) ** 2)
  const xy = mean(({ x, y }) => (x - middleX) * (y - middleY))
  const turned = measure(points, Math.atan2(2 * xy, xx - yy) / 2)
  return turned.width >= turned.height * LEAST_RATIO_TO_TURN ? turned : measure(points, 0)
}

function measure(points: readonly { x: number; y: number }[], angle: number): TextBox {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  let [left, right, top, bottom] = [Infinity, -Infinity, Infinity, -Infinity]
  for (const { x, y } of points) {
    const along = x * cos + y * sin
    const across = y * cos - x * sin
    left = Math.min(left, along)
    right = Math.max(right, along)
    top = Math.min(top, across)
    bottom = Math.max(bottom, across)
  }
  const [along, across] = [(left + right) / 2, (top + bottom) / 2]
  return {
    x: along * cos - across * sin,
    y: along * sin + across * cos,
    width: right - left + 1,
    height: bottom - top + 1,
    angle,
  }
}

function grow(box: TextBox): TextBox {
  const { width, height } = box
  const by = (width * height * GROWTH) / (width + height)
  return { ...box, width: width + by, height: height + by }
}

/** Pieces in the order in which people read them, those of one line together. */
export function sortIntoLines<Piece extends { box: TextBox }>(pieces: readonly Piece[]): Piece[][] {
  const lines: Piece[][] = []
  for (const piece of pieces.toSorted((one, other) => one.box.y - other.box.y)) {
    const line = lines.at(-1)
    const last = line?.at(-1)?.box
    if (line && last && piece.box.y - last.y < Math.min(last.height, piece.box.height) / 2) line.push(piece)
    else lines.push([piece])
  }
  return lines.map((line) => line.toSorted((one, other) => one.box.x - other.box.x))
}

/**
 * At every step along the line the model says how likely each character is. Number 0 means none of them, and one that
 * stays is meant once; after those of the dictionary comes the blank.
 */
export function readCharacters(
  likelihoods: Float32Array,
  characters: number,
  dictionary: readonly string[],
): { text: string; confidence: number } {
  let text = ''
  let [sum, count, before] = [0, 0, 0]
  for (let step = 0; step < likelihoods.length; step += characters) {
    let best = 0
    for (let at = 1; at < characters; at++) {
      if (likelihoods[step + at]! > likelihoods[step + best]!) best = at
    }
    if (best !== 0 && best !== before) {
      text += dictionary[best - 1] ?? ' '
      sum += likelihoods[step + best]!
      count += 1
    }
    before = best
  }
  return { text, confidence: count > 0 ? sum / count : 0 }
}

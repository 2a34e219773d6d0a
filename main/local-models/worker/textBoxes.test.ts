import { expect, it } from 'vitest'

import { findTextBoxes, readCharacters, sortIntoLines } from './textBoxes'

it('finds lines as they lie, and reads them from top to bottom', () => {
  const [width, height] = [200, 100]
  const seen = new Float32Array(width * height)
  const draw = (x: number, y: number, length: number, angle: number) => {
    for (let along = -length / 2; along <= length / 2; along += 0.5) {
      for (let across = -3; across <= 3; across += 0.5) {
        const column = Math.round(x + along * Math.cos(angle) - across * Math.sin(angle))
        const row = Math.round(y + along * Math.sin(angle) + across * Math.cos(angle))
        seen[row * width + column] = 0.9
      }
    }
  }
  draw(150, 22, 60, 0)
  draw(40, 20, 60, 0)
  draw(100, 70, 120, 0.2)
  seen[99 * width] = 0.9 // A speck is no text.
  const lines = sortIntoLines(findTextBoxes(seen, width, height).map((box) => ({ box })))
  expect(lines.map((line) => line.map(({ box }) => Math.round(box.x)))).toEqual([[40, 150], [100]])
  expect(lines[1]![0]!.box.angle).toBeCloseTo(0.2, 1)
})

it('takes a character that stays for one, and the same after a gap for two', () => {
  const steps = [1, 1, 0, 1, 2, 3, 0]
  const likelihoods = Float32Array.from(
    steps.flatMap((best) => [0, 1, 2, 3].map((at) => (at === best ? 0.8 : 0.1))),
  )
  const { text, confidence } = readCharacters(likelihoods, 4, ['a', 'b'])
  expect([text, confidence]).toEqual(['aab ', expect.closeTo(0.8, 5)])
})

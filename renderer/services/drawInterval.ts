/**
 * Milliseconds between two drawings of a text that grows. One of a thousand pages takes long to draw, and the window must
 * have time for everything else.
 */
export const drawIntervalOf = (characters: number): number => characters / 20_000

/** Thirty steps a second look even. */
const BEAT_MS = 1000 / 30

/**
 * Calls back in a frame after this time, as `performance.now()` counts it. All that grows is drawn in the same thirty frames a
 * second: each frame costs the browser the more, the more there is in the page. Answers the function that cancels it.
 */
export function requestFrameAt(time: number, callback: FrameRequestCallback): () => void {
  const beat = Math.floor(time / BEAT_MS + 1) * BEAT_MS
  let frame = 0
  const timer = setTimeout(() => (frame = requestAnimationFrame(callback)), beat - performance.now())
  return () => {
    clearTimeout(timer)
    cancelAnimationFrame(frame)
  }
}

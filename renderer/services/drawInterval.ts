import { flushSync } from 'react-dom'

import type { UiMessage } from './messages/messageListItem'

/**
 * Milliseconds between two drawings of a text that grows. One of a thousand pages takes long to draw, and the window must
 * have time for everything else.
 */
export const drawIntervalOf = (characters: number): number => characters / 20_000

export const drawIntervalOfMessage = ({ parts }: UiMessage): number =>
  drawIntervalOf(parts.reduce((sum, part) => sum + ('text' in part ? part.text.length : 0), 0))

/** Eighteen steps a second still look even, and leave the page time: new words are lighter for two of them. */
const BEAT_MS = 1000 / 18

type Drawing = (now: number) => void

/** What each coming beat draws. */
const beats = new Map<number, Set<Drawing>>()

/**
 * Calls back in a frame after this time, as `performance.now()` counts it. All that grows is drawn in the same eighteen frames a
 * second, and there at once: each frame costs the browser the more, the more there is in the page. Answers the function that
 * cancels it.
 */
export function requestFrameAt(time: number, draw: Drawing): () => void {
  const beat = Math.floor(Math.max(time, performance.now()) / BEAT_MS) + 1
  const drawings = beats.get(beat) ?? startBeat(beat)
  drawings.add(draw)
  return () => void drawings.delete(draw)
}

function startBeat(beat: number): Set<Drawing> {
  const drawings = new Set<Drawing>()
  beats.set(beat, drawings)
  const drawAll = (now: number) => {
    beats.delete(beat)
    // Left to itself, React would draw after this frame, and the browser need another one.
    flushSync(() => drawings.forEach((draw) => draw(now)))
    for (const listener of listeners) listener()
  }
  const begin = () => {
    if (document.hidden) requestAnimationFrame(drawAll)
    else drawAll(performance.now())
  }
  setTimeout(begin, Math.ceil(beat * BEAT_MS - performance.now()))
  return drawings
}

const listeners = new Set<() => void>()

/**
 * Calls back when something has grown, before the frame that shows it: who scrolls along later needs a frame of its own.
 * Answers the function that ends it.
 */
export function onGrown(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

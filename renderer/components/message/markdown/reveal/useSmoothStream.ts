import { type RefObject, useEffect, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'
import { drawIntervalOf } from '@renderer/services/drawInterval'

import { TextReveal } from './TextReveal'

/** Milliseconds after which a drawing has held up the page. */
const LONG_MS = 50
const LONGEST_REST_MS = 1000

export interface SmoothStreamOptions {
  /** Gets the whole text that is to be shown. */
  onUpdate: (text: string) => void
  /** The last piece has arrived. */
  streamDone: boolean
  /** The least time between two steps, in milliseconds. */
  minDelay?: number
  /** What is shown before anything arrives. */
  initialText?: string
}

/** Shows arriving text at an even pace; `TextReveal` says how. */
export function useSmoothStream(options: SmoothStreamOptions) {
  const latest = useLatest(options)
  const [stream] = useState(() => createSmoothStream(latest))
  const { streamDone } = options
  useEffect(() => {
    stream.resume()
    return stream.stop
  }, [stream, streamDone])
  return stream
}

function createSmoothStream(options: RefObject<SmoothStreamOptions>) {
  const reveal = new TextReveal()
  reveal.reset(options.current.initialText)
  let frame = 0
  let drawnAt = 0
  let restsUntil = 0
  const resume = () => {
    if (reveal.hasBegun) frame ||= requestAnimationFrame(step)
  }
  const step = (now: number) => {
    frame = 0
    // Frame after frame of long drawings would leave no time for what the main process or the user says.
    const took = drawnAt > 0 ? now - drawnAt : 0
    drawnAt = 0
    if (took > LONG_MS) restsUntil = now + Math.min(took, LONGEST_REST_MS)
    if (now < restsUntil) return resume()

    const { onUpdate, streamDone, minDelay = 0 } = options.current
    const isLast = reveal.waiting === 0
    const delay = Math.max(minDelay, drawIntervalOf(reveal.displayed.length))
    if (reveal.step(now, streamDone, delay)) {
      drawnAt = now
      onUpdate(reveal.displayed)
    }
    // While nothing waits, the next piece starts the frames again.
    if (!isLast) resume()
  }
  return {
    resume,
    stop() {
      cancelAnimationFrame(frame)
      frame = 0
    },
    addChunk(chunk: string) {
      reveal.add(chunk, performance.now())
      resume()
    },
    /** Begins anew with a text that is shown at once. */
    reset: (displayed: string) => reveal.reset(displayed),
  }
}

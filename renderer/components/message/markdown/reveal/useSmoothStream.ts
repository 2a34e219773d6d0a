import { type RefObject, useEffect, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'
import { drawIntervalOf, requestFrameAt } from '@renderer/services/drawInterval'

import { TextReveal } from './TextReveal'

/** When the next step comes that late, this one has held up the page. */
const LONG_MS = 80
const LONGEST_REST_MS = 1000

interface SmoothStreamOptions {
  /** Gets the whole text that is to be shown. */
  onUpdate: (text: string) => void
  /** The last piece has arrived. */
  streamDone: boolean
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
  // A text that was complete before it was shown needs no soft end.
  const reveal = new TextReveal(options.current.streamDone ? 0 : undefined)
  reveal.reset(options.current.initialText)
  let cancelFrame: (() => void) | undefined
  let drawnAt = 0
  let nextAt = 0
  const resume = () => {
    if (reveal.hasBegun) cancelFrame ??= requestFrameAt(nextAt, step)
  }
  const step = (now: number) => {
    cancelFrame = undefined
    // Frame after frame of long drawings would leave no time for what the main process or the user says.
    const took = drawnAt > 0 ? now - drawnAt : 0
    drawnAt = 0
    if (took > LONG_MS) {
      nextAt = now + Math.min(took, LONGEST_REST_MS)
      return resume()
    }

    const { onUpdate, streamDone } = options.current
    const isLast = reveal.waiting === 0
    if (reveal.step(now, streamDone)) {
      nextAt = now + drawIntervalOf(reveal.displayed.length)
      // After the last one nothing tells how long it took: an edit may come next, much later.
      drawnAt = isLast ? 0 : now
      onUpdate(reveal.displayed)
    }
    // While nothing waits, the next piece starts the frames again.
    if (!isLast) resume()
  }
  return {
    resume,
    stop() {
      cancelFrame?.()
      cancelFrame = undefined
    },
    addChunk(chunk: string) {
      reveal.add(chunk, performance.now())
      resume()
    },
    /** Begins anew with a text that is shown at once. */
    reset: (displayed: string) => reveal.reset(displayed),
  }
}

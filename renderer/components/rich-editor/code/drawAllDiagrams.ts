import { flushSync } from 'react-dom'

const ASKED = 'drawAllDiagrams'
const PATIENCE_MS = 15_000

/** Waits for the diagrams out of sight, too: the text becomes a picture. What takes too long stays code. */
export async function drawAllDiagrams(container: Element): Promise<void> {
  window.dispatchEvent(new Event(ASKED))
  const end = performance.now() + PATIENCE_MS
  while (container.querySelector('.note-diagram[data-waiting]') && performance.now() < end)
    await new Promise((resolve) => setTimeout(resolve, 50))
}

/** Hears when all are wanted; gives back what ends this. */
export function onDrawAllDiagrams(draw: () => void): () => void {
  const listener = () => flushSync(draw)
  window.addEventListener(ASKED, listener)
  return () => window.removeEventListener(ASKED, listener)
}

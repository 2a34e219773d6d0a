import { useEffect, useState } from 'react'

const waiting = new Set<() => void>()
const channel = new MessageChannel()
/** After the frame, and all at once. */
channel.port1.onmessage = () => {
  const callbacks = [...waiting]
  waiting.clear()
  for (const callback of callbacks) callback()
}

/** Calls back when the next frame is drawn; gives back what prevents it. */
function afterPaint(callback: () => void): () => void {
  if (waiting.size === 0) requestAnimationFrame(() => channel.port2.postMessage(null))
  waiting.add(callback)
  return () => void waiting.delete(callback)
}

/**
 * The value a frame later, for what takes long to draw and needn't be there with the rest: what the person waits for is then
 * seen sooner.
 */
export function usePainted<Value>(value: Value): Value {
  const [painted, setPainted] = useState(value)
  useEffect(() => (painted === value ? undefined : afterPaint(() => setPainted(value))), [painted, value])
  return painted
}

import type { Ref } from 'react'

/** Gives an element to a caller's ref of either form; the result takes it back. */
export function attachRef<T>(ref: Ref<T> | undefined, element: T): () => void {
  if (typeof ref === 'function') {
    const detach = ref(element)
    return () => (detach ? detach() : ref(null))
  }
  if (!ref) return () => undefined
  ref.current = element
  return () => (ref.current = null)
}

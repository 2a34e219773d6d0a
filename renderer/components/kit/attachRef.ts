import type { Ref } from 'react'

/** Sets a ref to an element, be it a function or an object. The returned function clears it. */
export function attachRef<T>(ref: Ref<T> | undefined, element: T): () => void {
  if (typeof ref === 'function') {
    const detach = ref(element)
    return () => (detach ? detach() : ref(null))
  }
  if (!ref) return () => undefined
  ref.current = element
  return () => (ref.current = null)
}

import { type DragEvent, useCallback, useState } from 'react'

function take(event: DragEvent): void {
  event.preventDefault()
  event.stopPropagation()
}

/** Drag and drop handlers for an element that accepts files or text. */
export function useDrag<E extends HTMLElement = HTMLElement>(
  onDrop?: (event: DragEvent<E>) => void | Promise<void>,
) {
  const [isDragging, setIsDragging] = useState(false)

  const handleDragOver = useCallback((event: DragEvent<E>) => {
    take(event)
    setIsDragging(true)
  }, [])

  const handleDragLeave = useCallback((event: DragEvent<E>) => {
    take(event)
    // `dragleave` also fires when the pointer moves onto a child.
    if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setIsDragging(false)
  }, [])

  const handleDrop = useCallback(
    async (event: DragEvent<E>) => {
      take(event)
      setIsDragging(false)
      await onDrop?.(event)
    },
    [onDrop],
  )

  return {
    isDragging,
    setIsDragging,
    handleDragOver,
    handleDragEnter: handleDragOver,
    handleDragLeave,
    handleDrop,
  }
}

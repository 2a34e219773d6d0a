import { type DragEvent, useCallback, useState } from 'react'

function take(event: DragEvent): void {
  event.preventDefault()
  event.stopPropagation()
}

/** The handlers of an element that accepts dropped files or text. */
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
    // Moving onto a child leaves the element, too.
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

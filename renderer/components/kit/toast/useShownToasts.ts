import { useEffect, useState } from 'react'

import type { Toast } from './ToastStore'

/** Duration of the animation `toast-out`. */
const LEAVE_MS = 120

interface ShownToast {
  toast: Toast
  isLeaving: boolean
}

/** The queued toasts, and those that have just left the queue until their animation ends, each in its position. */
export function useShownToasts(queue: readonly Toast[]): readonly ShownToast[] {
  const [lastQueue, setLastQueue] = useState<readonly Toast[]>([])
  const [shown, setShown] = useState<readonly ShownToast[]>([])

  if (queue !== lastQueue) {
    const inQueue = new Map(queue.map((toast) => [toast.key, toast]))
    const before = shown.map(({ toast }) => {
      const current = inQueue.get(toast.key)
      inQueue.delete(toast.key)
      return { toast: current ?? toast, isLeaving: !current }
    })
    setLastQueue(queue)
    setShown([...before, ...[...inQueue.values()].map((toast) => ({ toast, isLeaving: false }))])
  }

  useEffect(() => {
    if (!shown.some(({ isLeaving }) => isLeaving)) return
    const timer = setTimeout(() => setShown((all) => all.filter(({ isLeaving }) => !isLeaving)), LEAVE_MS)
    return () => clearTimeout(timer)
  }, [shown])

  return shown
}

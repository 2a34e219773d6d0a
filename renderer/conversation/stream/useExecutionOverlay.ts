import { useCallback, useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react'

import { executionStreamOverlayService, type FinishEvent } from './ExecutionStreamOverlayService'

interface OverlayOptions {
  /** An answer has ended; it need not be stored yet. */
  onFinish?: (executionId: string, event: FinishEvent) => void
}

/**
 * What is still coming in a topic. It changes with every frame, so it belongs into the component around the list, not
 * into one that also holds the composer.
 */
export function useExecutionOverlay(topicId: string, { onFinish }: OverlayOptions = {}) {
  const tellFinish = useEffectEvent((executionId: string, event: FinishEvent) =>
    onFinish?.(executionId, event),
  )
  useEffect(() => {
    executionStreamOverlayService.acquire(topicId)
    const stop = executionStreamOverlayService.onFinish(topicId, (...finish) => tellFinish(...finish))
    return () => {
      stop()
      executionStreamOverlayService.release(topicId)
    }
  }, [topicId])

  const subscribe = useCallback(
    (listener: () => void) => executionStreamOverlayService.subscribe(topicId, listener),
    [topicId],
  )
  const view = useSyncExternalStore(subscribe, () => executionStreamOverlayService.getView(topicId))
  const actions = useMemo(
    () => ({
      disposeOverlay: (messageId: string) => executionStreamOverlayService.disposeOverlay(topicId, messageId),
      reset: () => executionStreamOverlayService.reset(topicId),
      clear: () => executionStreamOverlayService.clear(topicId),
    }),
    [topicId],
  )
  return { ...view, ...actions }
}

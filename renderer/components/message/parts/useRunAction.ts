import { useOptionalMessageListActions } from '@renderer/components/message-list'
import { useLatest } from '@renderer/hooks/useLatest'
import { formatErrorMessage } from '@renderer/services/errors'
import { loggerService } from '@renderer/services/LoggerService'
import { useCallback } from 'react'

const logger = loggerService.withContext('MessageView')

/** Does what a view was asked for. When that fails, the user hears of it. */
export function useRunAction(): (action: () => void | Promise<unknown>) => void {
  const actions = useLatest(useOptionalMessageListActions())
  return useCallback(
    (action) => {
      const run = async () => {
        try {
          await action()
        } catch (error) {
          logger.warn('An action of a message failed', error)
          actions.current?.notifyError?.(formatErrorMessage(error))
        }
      }
      void run()
    },
    [actions],
  )
}

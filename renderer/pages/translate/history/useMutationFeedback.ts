import { useCallback } from 'react'

import { toast } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'
import i18n from '@renderer/i18n'
import type { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

export interface FeedbackOptions {
  showSuccessToast?: boolean
  showErrorToast?: boolean
  /** False: a failure that was told ends here. */
  rethrowError?: boolean
}

interface FeedbackContext {
  logger: ReturnType<typeof loggerService.withContext>
  failureMessage: string
  successKey: string
  failureKey: string
}

const DEFAULTS: Required<FeedbackOptions> = {
  showSuccessToast: false,
  showErrorToast: true,
  rethrowError: true,
}

/** Tells the person how a change went. */
export function useMutationFeedback<Input extends unknown[], Result>(
  operation: (...input: Input) => Promise<Result>,
  options: FeedbackOptions | undefined,
  context: FeedbackContext,
): (...input: Input) => Promise<Result | undefined> {
  const latest = useLatest({ operation, ...context, ...DEFAULTS, ...options })
  return useCallback(
    async (...input) => {
      try {
        const result = await latest.current.operation(...input)
        if (latest.current.showSuccessToast) toast.success(i18n.t(latest.current.successKey))
        return result
      } catch (error) {
        const { logger, failureMessage, failureKey, showErrorToast, rethrowError } = latest.current
        if (showErrorToast) tellFailure(error, failureKey, failureMessage)
        else logger.error(failureMessage, error as Error)
        if (rethrowError) throw error
        return undefined
      }
    },
    [latest],
  )
}

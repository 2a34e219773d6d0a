import i18n from '@renderer/i18n'

import { formatErrorMessage, formatErrorMessageWithPrefix } from './errors'
import { loggerService } from './LoggerService'
import { showNotice } from './notices'

const logger = loggerService.withContext('Failure')

/** Logs a failure and shows the person its reason; the text of `failureKey` says what has failed. */
export function tellFailure(
  error: unknown,
  failureKey?: string,
  log = failureKey ?? 'It failed',
  details?: Record<string, unknown>,
): void {
  logger.error(log, details ? { ...details, error } : error)
  const reason = failureKey
    ? formatErrorMessageWithPrefix(error, i18n.t(failureKey))
    : formatErrorMessage(error)
  showNotice('error', reason || i18n.t('common.error'))
}

/** The same action, which tells the person when it fails, and answers whether it went well. */
export const telling =
  <Args extends unknown[]>(
    action: (...args: Args) => Promise<unknown>,
    failureKey = 'chat.message.actions.failed',
    log?: string,
  ) =>
  async (...args: Args): Promise<boolean> => {
    try {
      await action(...args)
      return true
    } catch (error) {
      tellFailure(error, failureKey, log)
      return false
    }
  }

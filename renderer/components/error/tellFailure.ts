import i18n from '@renderer/i18n'
import { formatErrorMessage, formatErrorMessageWithPrefix } from '@renderer/services/errors'

import { toast } from '../kit'

/** Shows the person why something has failed; the text of `failureKey` says what. */
export function tellFailure(error: unknown, failureKey?: string): void {
  void toast.error(
    failureKey ? formatErrorMessageWithPrefix(error, i18n.t(failureKey)) : formatErrorMessage(error),
  )
}

/** The same action, which tells the person when it fails. */
export const telling =
  <Args extends unknown[]>(
    action: (...args: Args) => Promise<unknown>,
    failureKey = 'chat.message.actions.failed',
  ) =>
  async (...args: Args): Promise<void> => {
    try {
      await action(...args)
    } catch (error) {
      tellFailure(error, failureKey)
    }
  }

import i18n from '@renderer/i18n'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'

import { toast } from '../kit'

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
      void toast.error(formatErrorMessageWithPrefix(error, i18n.t(failureKey)))
    }
  }

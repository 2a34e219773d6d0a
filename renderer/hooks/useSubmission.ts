import { useState } from 'react'

import { formatErrorMessage, formatErrorMessageWithPrefix } from '@renderer/services/errors'

/** What the button of a form does: whether it is at it, and why it has failed. A form whose work is done closes. */
export function useSubmission() {
  const [isBusy, setIsBusy] = useState(false)
  const [error, setError] = useState<string>()
  const submit = async (work: () => Promise<unknown>, errorPrefix?: string) => {
    setIsBusy(true)
    setError(undefined)
    try {
      await work()
    } catch (failure) {
      setError(errorPrefix ? formatErrorMessageWithPrefix(failure, errorPrefix) : formatErrorMessage(failure))
      setIsBusy(false)
    }
  }
  return { isBusy, error, setError, submit }
}

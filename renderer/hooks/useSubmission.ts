import { useInsertionEffect, useRef, useState } from 'react'

import { formatErrorMessage, formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { showNotice } from '@renderer/services/notices'

/** What the button of a form does: whether it is at it, and why it has failed. A form whose work is done closes. */
export function useSubmission() {
  const [isBusy, setIsBusy] = useState(false)
  const [error, setError] = useState<string>()
  const isClosed = useRef(false)
  // An effect that outlasts the hiding of a tab.
  useInsertionEffect(() => {
    isClosed.current = false
    return () => void (isClosed.current = true)
  }, [])
  const submit = async (work: () => Promise<unknown>, errorPrefix?: string) => {
    setIsBusy(true)
    setError(undefined)
    try {
      await work()
    } catch (failure) {
      const reason = errorPrefix
        ? formatErrorMessageWithPrefix(failure, errorPrefix)
        : formatErrorMessage(failure)
      // Whoever has closed the form meanwhile hears of it all the same.
      if (isClosed.current) return showNotice('error', reason)
      setError(reason)
      setIsBusy(false)
    }
  }
  return { isBusy, error, setError, submit }
}

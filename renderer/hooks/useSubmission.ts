import { useInsertionEffect, useRef, useState } from 'react'

import { formatErrorMessage, formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { showNotice } from '@renderer/services/notices'

/**
 * State of a form that is submitted: whether that is running, and the error. After a success it stays busy, because the
 * form closes.
 */
export function useSubmission() {
  const [isBusy, setIsBusy] = useState(false)
  const [error, setError] = useState<string>()
  const isClosed = useRef(false)
  // An insertion effect, because it stays active while a tab is hidden.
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
      // If the form was closed meanwhile, a notice shows the error.
      if (isClosed.current) return showNotice('error', reason)
      setError(reason)
      setIsBusy(false)
    }
  }
  return { isBusy, error, setError, submit }
}

import type { OpenClawResult } from '@shared/ipc/openClaw'
import { useRef, useState } from 'react'

import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { formatErrorMessage } from '@renderer/services/errors'

/** It also starts and ends without us. */
const LOOK_MS = 3000

/** Whether the gateway runs, and the ways to change it. */
export function useOpenClawGateway() {
  const { data: gateway, refetch: look } = useIpcQuery('openclaw.get_status', undefined, { every: LOOK_MS })
  const [busy, setBusy] = useState<string>()
  /** Of what was asked for last. */
  const [failure, setFailure] = useState<string>()

  const lastRun = useRef(0)
  const run = async (action: string, request: () => Promise<OpenClawResult>) => {
    const number = ++lastRun.current
    setBusy(action)
    setFailure(undefined)
    const message = await request().then(
      (result) => (result.success ? undefined : result.message),
      formatErrorMessage,
    )
    await look()
    // A start that the person has stopped ends later, and has nothing to say.
    if (number !== lastRun.current) return
    setFailure(message)
    setBusy(undefined)
  }
  return { gateway, busy, failure, run }
}

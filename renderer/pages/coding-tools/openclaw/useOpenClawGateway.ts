import type { OpenClawResult, OpenClawStatus } from '@shared/ipc/openClaw'
import { useCallback, useEffect, useRef, useState } from 'react'

import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useOpenClawGateway')

/** It also starts and ends without us. */
const LOOK_MS = 3000

/** Whether the gateway runs, and the ways to change it. */
export function useOpenClawGateway() {
  const [gateway, setGateway] = useState<OpenClawStatus>()
  const [busy, setBusy] = useState<string>()
  /** Of what was asked for last. */
  const [failure, setFailure] = useState<string>()

  const look = useCallback(async () => {
    try {
      setGateway(await ipcApi.request('openclaw.get_status'))
    } catch (error) {
      logger.error('Failed to learn the state of the gateway', error)
    }
  }, [])
  useEffect(() => {
    let timer: number | undefined
    let isWanted = true
    const repeat = async () => {
      await look()
      if (isWanted) timer = window.setTimeout(() => void repeat(), LOOK_MS)
    }
    void repeat()
    return () => {
      isWanted = false
      window.clearTimeout(timer)
    }
  }, [look])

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

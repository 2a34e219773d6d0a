import type { BinaryToolSnapshot } from '@shared/data/binary'
import { useCallback, useEffect, useRef, useState } from 'react'

import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useBinarySnapshots')

interface BinarySnapshots {
  snapshots: Readonly<Record<string, BinaryToolSnapshot>>
  /** Of tools that we have installed. */
  latestVersions: Readonly<Record<string, string>>
}

/** Which of these programs are there, and in which version. Undefined until that is known. */
export function useBinarySnapshots(names: readonly string[]) {
  const [state, setState] = useState<BinarySnapshots>()
  const [revision, setRevision] = useState(0)
  const remembered = useRef<Record<string, string>>({})
  const reload = useCallback(() => setRevision((count) => count + 1), [])
  useIpcOn('binary.availability_changed', reload)

  const key = names.join('|')
  useEffect(() => {
    let isWanted = true
    const refresh = async () => {
      const asked = key.split('|').filter(Boolean)
      const snapshots = await ipcApi.request('binary.get_tool_snapshots', asked)
      if (!isWanted) return
      const applied = asked.filter((name) => snapshots[name]?.application?.status === 'applied')
      const known = Object.fromEntries(
        Object.entries(remembered.current).filter(([name]) => applied.includes(name)),
      )
      let latest: Record<string, string> = {}
      if (applied.length > 0) {
        latest = await readLatest(false)
        if (isWanted && applied.some((name) => !latest[name] && !known[name])) latest = await readLatest(true)
      }
      if (!isWanted) return
      const found = applied.flatMap((name) => (latest[name] ? [[name, latest[name]]] : []))
      const latestVersions = { ...known, ...(Object.fromEntries(found) as Record<string, string>) }
      remembered.current = latestVersions
      setState({ snapshots, latestVersions })
    }
    refresh().catch((error: unknown) => logger.error('Failed to get tool snapshots', error))
    return () => {
      isWanted = false
    }
  }, [key, revision])
  return { ...state, reload }
}

/** Without them, nothing is offered as an update. */
async function readLatest(isFresh: boolean): Promise<Record<string, string>> {
  try {
    return await ipcApi.request('binary.get_latest_versions', isFresh)
  } catch (error) {
    const message = isFresh ? 'Failed to get latest binary versions' : 'Failed to read latest-version cache'
    logger.warn(message, error)
    return {}
  }
}

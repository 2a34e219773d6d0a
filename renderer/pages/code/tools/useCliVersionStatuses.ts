import type { BinaryToolSnapshot } from '@shared/data/binary'
import { CODE_CLI_TOOL_PRESET_MAP } from '@shared/data/codingTool'
import type { CodeCli } from '@shared/data/preference'
import { useEffect, useRef, useState } from 'react'

import { type BinaryView, interpretBinarySnapshot } from '@renderer/components/binary'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useCliVersionStatuses')

export interface CliStatus {
  installed: boolean
  source: BinaryView['source']
  applicationStatus?: BinaryView['applicationStatus']
  /** Of the copy that runs, when it is ours. */
  current?: string
  /** Only for a copy that we could update. */
  latest?: string
  canUpgrade: boolean
  /** Where the person's own copy stands. */
  path?: string
  operation?: BinaryToolSnapshot['operation']
}

export type CliStatuses = Readonly<Partial<Record<CodeCli, CliStatus>>>

export function buildStatus(snapshot: BinaryToolSnapshot | undefined, latest: string | undefined): CliStatus {
  const view = interpretBinarySnapshot(snapshot, { latest })
  return {
    installed: view.installed,
    source: view.source,
    ...(view.applicationStatus && { applicationStatus: view.applicationStatus }),
    ...(view.installedVersion && { current: view.installedVersion }),
    ...(view.source === 'mise' && latest && { latest }),
    canUpgrade: view.hasUpdate,
    ...(view.systemPath && { path: view.systemPath }),
    ...(snapshot?.operation && { operation: snapshot.operation }),
  }
}

/** Which tools are there, and in which version. Empty until that is known. */
export function useCliVersionStatuses(tools: readonly CodeCli[]): CliStatuses {
  const [statuses, setStatuses] = useState<CliStatuses>({})
  const [revision, setRevision] = useState(0)
  const remembered = useRef<Partial<Record<CodeCli, string>>>({})
  useIpcOn('binary.availability_changed', () => setRevision((count) => count + 1))

  const key = tools.join('|')
  useEffect(() => {
    let isWanted = true
    const refresh = async () => {
      const ids = key.split('|') as CodeCli[]
      const nameOf = (id: CodeCli) => CODE_CLI_TOOL_PRESET_MAP[id].executable
      const snapshots = await ipcApi.request('binary.get_tool_snapshots', ids.map(nameOf))
      if (!isWanted) return
      const isApplied = (id: CodeCli) => snapshots[nameOf(id)]?.application?.status === 'applied'
      const known = remembered.current
      for (const id of ids) if (!isApplied(id)) delete known[id]

      let latest: Record<string, string> = {}
      const applied = ids.filter(isApplied)
      if (applied.length > 0) {
        latest = await readLatest(false)
        const isUnknown = (id: CodeCli) => !latest[nameOf(id)] && !known[id]
        if (isWanted && applied.some(isUnknown)) latest = await readLatest(true)
      }
      if (!isWanted) return
      for (const id of applied) known[id] = latest[nameOf(id)] ?? known[id]
      setStatuses(Object.fromEntries(ids.map((id) => [id, buildStatus(snapshots[nameOf(id)], known[id])])))
    }
    refresh().catch((error: unknown) => logger.error('Failed to get CLI tool snapshots', error))
    return () => {
      isWanted = false
    }
  }, [key, revision])
  return statuses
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

import type { BinaryToolSnapshot } from '@shared/data/binary'
import { CODE_CLI_TOOL_PRESET_MAP } from '@shared/data/codingTool'
import type { CodeCli } from '@shared/data/preference'

import { type BinaryView, interpretBinarySnapshot, useBinarySnapshots } from '@renderer/components/binary'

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
  const nameOf = (id: CodeCli) => CODE_CLI_TOOL_PRESET_MAP[id].executable
  const { snapshots, latestVersions = {} } = useBinarySnapshots(tools.map(nameOf))
  if (!snapshots) return {}
  const statusOf = (name: string) => buildStatus(snapshots[name], latestVersions[name])
  return Object.fromEntries(tools.map((id) => [id, statusOf(nameOf(id))]))
}

import { useSharedCacheValue } from '@renderer/hooks/useCache'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'

const NONE: Readonly<Record<string, string>> = {}
const follow = 'binary.availability_changed'

/** Which of these programs are there, and in which version. Undefined until that is known. */
export function useBinarySnapshots(names: readonly string[]) {
  const query = { follow, keepsLast: true } as const
  const { data: snapshots, refetch } = useIpcQuery('binary.get_tool_snapshots', [...names], query)
  /** Of tools that we have installed. */
  const latestVersions = useSharedCacheValue('feature.binary.latest_versions') ?? NONE
  const isOneUnknown = names.some(
    (name) => snapshots?.[name]?.application?.status === 'applied' && !latestVersions[name],
  )
  // It fills what is read above. Without it, nothing is offered as an update.
  useIpcQuery('binary.get_latest_versions', true, { enabled: isOneUnknown, follow })
  return { snapshots, latestVersions, reload: refetch }
}

import { toFileUrl } from '@shared/data/file'

import { useIpcQuery } from './useIpcQuery'

/** URLs from which this window can show stored files; files that are gone are left out. */
export function useStoredFileUrls(ids: readonly string[]): { urls: string[]; isLoading: boolean } {
  const { data: paths = {}, isLoading } = useIpcQuery(
    'file.batch_get_physical_paths',
    { ids: [...ids] },
    { enabled: ids.length > 0, freshFor: Infinity },
  )
  const found = ids.flatMap((id) => paths[id] ?? [])
  return { urls: found.map((path) => window.api.file.addressOf(toFileUrl(path))), isLoading }
}

import type { TabRecord } from '@shared/data/cache'
import { useCallback } from 'react'

import { allTabs } from '../tabs/tabList'
import { useTabActions } from '../tabs/TabsProvider'

const REFRESH_KEY = 'filePreviewRefreshKey'

/** Changes when the tab is asked to show its file again. */
export function getFilePreviewRefreshKey(metadata: TabRecord['metadata']): number {
  const key = metadata?.[REFRESH_KEY]
  return typeof key === 'number' ? key : 0
}

/** Shows a file of the disk in a tab of its own, as it is now. The name is what people call it: kept files have none. */
export function useOpenFilePreview(): (path: string, name: string) => void {
  const tabs = useTabActions()
  return useCallback(
    (path, name) => {
      const address = `/app/file-preview?${new URLSearchParams({ path })}`
      const open = tabs && allTabs(tabs.getList()).find(({ url }) => url === address)
      if (open) {
        const next = getFilePreviewRefreshKey(open.metadata) + 1
        tabs.updateTab(open.id, { metadata: { ...open.metadata, [REFRESH_KEY]: next } })
      }
      tabs?.openTab(address, { title: name })
    },
    [tabs],
  )
}

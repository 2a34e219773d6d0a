import { useEffect } from 'react'

import { cacheService } from '@renderer/services/cache/CacheService'

import { useTabActions } from '../tabs/TabsProvider'
import { createRecentEntryFromTab, upsertGlobalSearchRecentEntry } from './recents'

/** A page names its tab a moment before the tab has the new address, and the place before must keep its own name. */
const SETTLING_MS = 100

/** Remembers the places that the user comes to in this window. */
export function useRecordRecents(): void {
  const tabs = useTabActions()
  useEffect(() => {
    if (!tabs) return
    let last = { place: '', time: 0 }
    const record = () => {
      const tab = tabs.findTab(tabs.getList().activeTabId)
      if (!tab) return
      const place = `${tab.id} ${tab.url}`
      if (place !== last.place) last = { place, time: Date.now() }
      // The title may also come a little later than the place.
      const entry = createRecentEntryFromTab({ ...tab, lastAccessTime: last.time })
      if (!entry) return
      const entries = cacheService.getPersist('ui.search.recents')
      const next = upsertGlobalSearchRecentEntry(entries, entry)
      if (next !== entries) cacheService.setPersist('ui.search.recents', [...next])
    }
    let timer: ReturnType<typeof setTimeout> | undefined
    const recordSoon = () => {
      clearTimeout(timer)
      timer = setTimeout(record, SETTLING_MS)
    }
    recordSoon()
    const stop = tabs.subscribe(recordSoon)
    return () => {
      clearTimeout(timer)
      stop()
    }
  }, [tabs])
}

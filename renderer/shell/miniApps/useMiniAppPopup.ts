import type { MiniApp } from '@shared/data/miniApp'
import { useMemo } from 'react'

import { toTransientMiniApp } from '@renderer/hooks/miniApps'

import { useTabActions } from '../tabs/TabsProvider'

/** Opens mini apps, each in the one tab that it has. */
export function useMiniAppPopup() {
  const tabs = useTabActions()
  return useMemo(
    () => ({
      openMiniApp: (appId: string) =>
        void tabs?.openTab(`/app/mini-app/${encodeURIComponent(appId)}`, { id: appId }),
      /** For a plain address, which nobody stores: the tab alone knows it. */
      openTransientMiniApp(fields: Pick<MiniApp, 'appId' | 'name' | 'url' | 'logo'>) {
        const { appId, name: title, url, logo: icon } = fields
        tabs?.openTab(`/app/mini-app/${encodeURIComponent(appId)}`, { id: appId, title, icon })
        tabs?.updateTab(appId, { metadata: { url } })
      },
    }),
    [tabs],
  )
}

/** The app that a tab shows without its being stored. */
export function transientOf(tab: {
  id: string
  title: string
  icon?: string
  metadata?: Record<string, unknown>
}) {
  const url = tab.metadata?.url
  if (typeof url !== 'string') return undefined
  return toTransientMiniApp({ appId: tab.id, name: tab.title, url, logo: tab.icon })
}

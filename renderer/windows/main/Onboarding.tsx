import type { TabRecord } from '@shared/data/cache'
import { useEffect } from 'react'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { useProviders } from '@renderer/hooks/providers'
import { useChatModels } from '@renderer/pages/chat/useChatModels'
import { useProviderDeepLinkImport } from '@renderer/pages/settings/provider/signIn/useProviderDeepLinkImport'
import { canConnect } from '@renderer/pages/setup/services'
import { SetupPage } from '@renderer/pages/setup/SetupPage'
import { useOpenSettingsRoute } from '@renderer/shell/navigation/useMainWindowNavigation'
import { isSettingsPath } from '@renderer/shell/navigation/settingsPath'
import { findPage } from '@renderer/shell/tabs/pages'
import { useTabs } from '@renderer/shell/tabs/TabsProvider'

const lastSeen = ({ lastAccessTime = 0 }: TabRecord) => lastAccessTime

/** The set-up itself comes before. */
const PRELOAD_MS = 1000

/** Leads a newcomer to the first model; who has one already is let through. */
export function Onboarding({ onDone }: { onDone: () => void }) {
  const { models, isLoading, error, refetch } = useChatModels()
  const { providers } = useProviders()
  const { tabs, closeTabs } = useTabs()
  // A link may have named the service before there is anything else to see.
  const settings = tabs.find(({ url }) => isSettingsPath(url))
  const search = settings && new URL(settings.url, 'http://page').searchParams
  const provider = providers.find((it) => it.id === search?.get('id') && canConnect(it))
  // Or it may bring one with its key.
  const openSettings = useOpenSettingsRoute()
  useProviderDeepLinkImport(search?.get('addProviderData') ?? undefined, (id = '') =>
    openSettings(`/settings/provider?id=${encodeURIComponent(id)}`),
  )

  const hasModels = models.length > 0
  const finish = () => {
    // Whoever came here in the middle of a message goes on with it.
    const before = tabs.filter((tab) => tab !== settings).toSorted((a, b) => lastSeen(b) - lastSeen(a))
    if (settings) closeTabs([settings.id], before[0]?.id)
    onDone()
  }
  useEffect(() => {
    if (hasModels) onDone()
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- it says the same each time.
  }, [hasModels])

  useEffect(() => {
    // The first chat is there at once when the last step is done.
    const timer = setTimeout(() => void findPage('/app/chat')?.page.preload?.(), PRELOAD_MS)
    return () => clearTimeout(timer)
  }, [])

  if (isLoading || hasModels) return null
  if (error) return <ReadFailure error={error} onRetry={refetch} />
  return (
    <div data-ui="app.onboarding" className="h-dvh">
      <SetupPage
        key={provider?.id}
        provider={provider}
        onDone={finish}
        onSkip={finish}
        onOpenSettings={(path) => {
          finish()
          openSettings(path)
        }}
      />
    </div>
  )
}

import { useProviders } from '@renderer/hooks/providers'
import { SetupPage } from '@renderer/pages/setup/SetupPage'
import { useCloseCurrentTab } from '@renderer/shell/navigation/useCloseCurrentTab'
import type { RouteSearch } from '@renderer/shell/tabs/routes'
import { useRouteSearch } from '@renderer/shell/tabs/useRoute'

/** Connects model services; "?id=" names the one whose key is asked for at once. */
export function ProviderSettingsPage() {
  const { providers, isLoading } = useProviders()
  const wantedId = useRouteSearch(readId)
  const close = useCloseCurrentTab()
  if (isLoading) return null
  const provider = providers.find(({ id }) => id === wantedId)
  return <SetupPage key={wantedId} provider={provider} onDone={close} onCancel={close} />
}

const readId = ({ id }: RouteSearch) => id as string | undefined

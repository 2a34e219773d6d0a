import { useEffect } from 'react'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { usePreference } from '@renderer/hooks/usePreference'
import { useChatModels } from '@renderer/pages/chat/useChatModels'
import { SetupPage } from '@renderer/pages/setup/SetupPage'
import { AppShell } from '@renderer/shell/AppShell'
import { useMainWindowNavigation } from '@renderer/shell/navigation/useMainWindowNavigation'

/** The places and tabs of the application, once there is a model to talk to. */
export function MainApp() {
  const [onboarding, setOnboarding] = usePreference('app.onboarding.provider_setup.status')
  return (
    <>
      {onboarding === 'pending' ? <Onboarding onDone={() => setOnboarding('completed')} /> : <AppShell />}
      <MainWindowRuntime />
    </>
  )
}

function Onboarding({ onDone }: { onDone: () => void }) {
  const { models, isLoading, error, refetch } = useChatModels()
  const hasModels = models.length > 0
  useEffect(() => {
    if (hasModels) onDone()
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- it says the same each time.
  }, [hasModels])
  if (isLoading || hasModels) return null
  if (error) return <ReadFailure error={error} onRetry={refetch} />
  return (
    <div className="h-dvh">
      <SetupPage onDone={onDone} />
    </div>
  )
}

/** Works beside the pages and draws nothing. */
function MainWindowRuntime() {
  useMainWindowNavigation()
  useEffect(() => {
    // oxlint-disable-next-line no-console -- begun by the page itself, before any script had loaded.
    console.timeEnd('init')
  }, [])
  return null
}

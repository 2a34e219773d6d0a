import { useEffect } from 'react'

import { usePreference } from '@renderer/hooks/usePreference'
import { loggerService } from '@renderer/services/LoggerService'
import { openRoute } from '@renderer/services/openRoute'
import { receiveQuotes } from '@renderer/services/quotes'
import { AppShell } from '@renderer/shell/AppShell'
import { useMainWindowNavigation } from '@renderer/shell/navigation/useMainWindowNavigation'
import { useAppUpdateHandler, useAppUpdateNotice } from '@renderer/shell/notices/useAppUpdateHandler'
import { useAutoBackupEvents, useRestoreOutcome } from '@renderer/shell/notices/useAutoBackupEvents'
import { recoverUnsaved } from '@renderer/shell/notices/recoverUnsaved'
import { useStorageMonitorNotification } from '@renderer/shell/notices/useStorageMonitorNotification'
import { useTopicNamingErrorNotification } from '@renderer/shell/notices/useTopicNamingErrorNotification'

import { Onboarding } from './Onboarding'
import { usePythonRuntime } from './python/usePythonRuntime'

const logger = loggerService.withContext('MainApp')

/** The places and tabs of the application, once there is a model to talk to. */
export function MainApp() {
  const [onboarding, setOnboarding] = usePreference('app.onboarding.provider_setup.status')
  const isPending = onboarding === 'pending'
  return (
    <>
      {isPending ? <Onboarding onDone={() => void setOnboarding('completed')} /> : <AppShell />}
      <MainWindowRuntime />
      {!isPending && <PrivacyPolicyUpdateGate />}
    </>
  )
}

/** Works beside the pages and draws nothing. */
function MainWindowRuntime() {
  useMainWindowNavigation()
  useStorageMonitorNotification()
  useTopicNamingErrorNotification()
  useAppUpdateHandler()
  useAppUpdateNotice()
  useAutoBackupEvents()
  useRestoreOutcome()
  usePythonRuntime()
  useEffect(recoverUnsaved, [])
  useEffect(() => receiveQuotes(() => openRoute('/app/chat')), [])
  useEffect(() => {
    // oxlint-disable-next-line no-console -- begun by the page itself, before any script had loaded.
    console.timeEnd('init')
  }, [])
  return null
}

/** Switches off what an earlier version could send to its maker. */
function PrivacyPolicyUpdateGate() {
  const [isOn, setIsOn] = usePreference('app.privacy.data_collection.enabled', { optimistic: false })
  useEffect(() => {
    if (!isOn) return
    setIsOn(false).catch((error: Error) =>
      logger.warn('Failed to disable retired analytics preference', { error: error.message }),
    )
  }, [isOn, setIsOn])
  return null
}

import { useState } from 'react'

import { useCommandHandler } from '@renderer/command'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { ChatPage } from '@renderer/pages/chat/ChatPage'
import { useChatModels } from '@renderer/pages/chat/useChatModels'
import { SetupPage } from '@renderer/pages/setup/SetupPage'

/** The conversations, once there is a model to talk to. */
export function MainPage() {
  const { models, providers, isLoading } = useChatModels()
  const [setup, setSetup] = useState<{ providerId?: string | null }>()
  const openSettings = (route: string) => {
    if (!route.startsWith('/settings')) return
    setSetup({ providerId: new URL(route, location.href).searchParams.get('id') })
  }
  useCommandHandler('app.settings.open', () => setSetup({}))
  useIpcOn('navigation.open_route_requested', ({ to }) => openSettings(to))

  if (isLoading) return null
  const close = () => setSetup(undefined)
  if (models.length === 0) return <SetupPage onDone={close} />
  if (!setup) return <ChatPage onOpenSettings={openSettings} />
  return <SetupPage provider={providers.get(setup.providerId ?? '')} onDone={close} onCancel={close} />
}

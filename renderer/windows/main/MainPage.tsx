import { useState } from 'react'

import { useCommandHandler } from '@renderer/command'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { ChatPage } from '@renderer/pages/chat/ChatPage'
import { useChatModels } from '@renderer/pages/chat/useChatModels'
import { SetupPage } from '@renderer/pages/setup/SetupPage'

/** The conversations, once there is a model to talk to. */
export function MainPage() {
  const { models, isLoading } = useChatModels()
  const [isSettingUp, setIsSettingUp] = useState(false)
  useCommandHandler('app.settings.open', () => setIsSettingUp(true))
  useIpcOn('navigation.open_route_requested', ({ to }) => {
    if (to.startsWith('/settings')) setIsSettingUp(true)
  })

  if (isLoading) return null
  const close = () => setIsSettingUp(false)
  if (models.length === 0) return <SetupPage onDone={close} />
  return isSettingUp ? <SetupPage onDone={close} onCancel={close} /> : <ChatPage />
}

import { useEffect, useState } from 'react'

import { useCommandHandler } from '@renderer/command'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { usePersistCache } from '@renderer/hooks/useCache'
import { ChatPage } from '@renderer/pages/chat/ChatPage'
import { useChatModels } from '@renderer/pages/chat/useChatModels'
import { SetupPage } from '@renderer/pages/setup/SetupPage'
import { topicOfUrl } from '@renderer/shell/navigation/conversationRoute'
import { useRouteRequests } from '@renderer/shell/navigation/useRouteRequests'

/** The conversations, once there is a model to talk to. */
export function MainPage() {
  const { models, providers, isLoading, error, refetch } = useChatModels()
  const [setup, setSetup] = useState<{ providerId?: string | null }>()
  const [, setTopicId] = usePersistCache('ui.chat.last_used_topic_id')
  const open = (url: string) => {
    const topicId = topicOfUrl(url)
    if (topicId) {
      setTopicId(topicId)
      setSetup(undefined)
    } else if (url.startsWith('/settings')) {
      setSetup({ providerId: new URL(url, location.href).searchParams.get('id') })
    }
  }
  useCommandHandler('app.settings.open', () => setSetup({}))
  useRouteRequests(open)
  useEffect(() => {
    // oxlint-disable-next-line no-console -- begun by the page itself, before any script had loaded.
    console.timeEnd('init')
  }, [])

  if (isLoading) return null
  const close = () => setSetup(undefined)
  if (models.length === 0 && error) return <ReadFailure error={error} onRetry={refetch} />
  if (models.length === 0) return <SetupPage onDone={close} />
  if (!setup) return <ChatPage onOpenSettings={open} />
  return <SetupPage provider={providers.get(setup.providerId ?? '')} onDone={close} onCancel={close} />
}

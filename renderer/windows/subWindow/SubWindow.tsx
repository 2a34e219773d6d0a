import { isDataApiNotFoundError } from '@shared/data/api/errors'
import type { SubWindowInitData } from '@shared/ipc/window'
import { useEffect, useMemo } from 'react'

import { useCommandHandler } from '@renderer/command'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { mapApiTopicToRendererTopic, useTopicById } from '@renderer/hooks/topics'
import { Conversation } from '@renderer/pages/chat/Conversation'
import { ipcApi } from '@renderer/services/ipcApi'
import { topicOfUrl } from '@renderer/shell/navigation/conversationRoute'
import { openInMainWindow } from '@renderer/shell/navigation/openInMainWindow'
import { useWindowInitData } from '@renderer/shell/window/useWindowInitData'

import { TitleBar } from './TitleBar'

/** One conversation in a window of its own. */
export function SubWindow() {
  const tab = useWindowInitData<SubWindowInitData>()
  const { topic: stored, error, refetch } = useTopicById(tab && topicOfUrl(tab.url))
  const topic = useMemo(() => stored && mapApiTopicToRendererTopic(stored), [stored])
  const title = topic?.name || tab?.title || ''
  const isDeleted = isDataApiNotFoundError(error)

  useCommandHandler('app.settings.open', () => openInMainWindow('/settings'))
  useEffect(() => {
    if (title) document.title = title
  }, [title])
  useEffect(() => {
    if (isDeleted) void ipcApi.request('window.close')
  }, [isDeleted])

  if (!tab) return null
  const { tabId: id, ...rest } = tab
  return (
    <div data-ui="app.detached-window" className="flex h-dvh flex-col bg-background">
      <TitleBar tab={{ ...rest, id, title }} />
      <main className="min-h-0 flex-1">
        {!topic && error && !isDeleted && <ReadFailure error={error} onRetry={refetch} />}
        {topic && <Conversation topic={topic} onOpenSettings={openInMainWindow} />}
      </main>
    </div>
  )
}

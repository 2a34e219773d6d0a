import { createFilePathHandle } from '@shared/data/file'
import { isNavigableRoute } from '@shared/navigation/navigableRoutes'
import { type ReactElement, useMemo } from 'react'

import { useCommandRuntime } from '@renderer/command'
import type { MessageListActions } from '@renderer/components/message-list'
import { createContentActions } from '@renderer/conversation/actions/contentActions'
import { topicMessages } from '@renderer/conversation/actions/editMessage'
import { useChatWriteActions } from '@renderer/conversation/actions/useChatWriteActions'
import { useMessageDeletion } from '@renderer/conversation/actions/useMessageDeletion'
import { useToolApprovalBridge } from '@renderer/conversation/actions/useToolApprovalBridge'
import { useTopicBranchActions } from '@renderer/conversation/actions/useTopicBranchActions'
import type { TopicMessages } from '@renderer/conversation/tree/useTopicMessages'
import { useAssistant } from '@renderer/hooks/assistants'
import type { RendererTopic } from '@renderer/hooks/topics'
import { useLatest } from '@renderer/hooks/useLatest'
import { safeOpen } from '@renderer/services/safeOpen'
import { resolveUniqueModelId } from '@renderer/services/messages/messageListItem'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'
import { openRoute } from '@renderer/services/openRoute'
import { telling } from '@renderer/services/tellFailure'
import { useOpenFilePreview } from '@renderer/shell/navigation/useOpenFilePreview'

import { AnswerModelMenu } from './AnswerModelMenu'

const contentActions = createContentActions(topicMessages)

interface ActionsOptions {
  topic: RendererTopic
  history: TopicMessages
  isTurnActive: boolean
  startEditing: MessageListActions['startEditing']
}

/** What the messages of this page can do. A failure is told to the user here, once. */
export function useMessageActions(options: ActionsOptions): MessageListActions {
  const { startEditing } = options
  const { regenerate } = useChatWriteActions(options)
  const deleteMessages = useMessageDeletion(options.topic.id)
  const { setActiveBranch, reserveBranch } = useTopicBranchActions(options.topic.id)
  const respondToolApproval = useToolApprovalBridge(options.topic.id)

  const previewFile = useOpenFilePreview()
  const commands = useCommandRuntime()
  const { isModelMissing } = useAssistant(options.topic.assistantId)
  const latest = useLatest({ ...options, commands, isModelMissing })

  return useMemo(() => {
    /** Where nobody can answer, the reader is asked who should. */
    const asking = <Args extends unknown[]>(action: (...args: Args) => Promise<unknown>) =>
      telling(async (...args: Args) => {
        try {
          await action(...args)
        } catch (error) {
          if (!latest.current.isModelMissing) throw error
          latest.current.commands.execute('chat.model.select')
        }
      })
    return {
      ...contentActions,
      startEditing,
      regenerateMessage: asking(async (...args: Parameters<typeof regenerate>) => {
        await regenerate(...args)
        // The pressed button goes with the answer that it belongs to.
        void EventEmitter.emit(EVENT_NAMES.FOCUS_CHAT_COMPOSER, { topicId: latest.current.topic.id })
      }),
      setActiveBranch: telling(setActiveBranch),
      deleteMessages,
      startBranchDraft: telling(reserveBranch),
      respondToolApproval,
      renderRegenerateModelPicker: ({ message, trigger, onOpenChange }) => (
        <AnswerModelMenu
          messageId={message.id}
          modelId={resolveUniqueModelId(message.modelId, message.messageSnapshot?.model)}
          onOpenChange={onOpenChange}
        >
          {trigger as ReactElement<object>}
        </AnswerModelMenu>
      ),
      previewFile: ({ path, name }) => previewFile(path, name),
      openFile: ({ path }) => safeOpen(createFilePathHandle(path)),
      navigateErrorTarget: openRoute,
      navigateToRoute: ({ path, query }) => isNavigableRoute(path) && openRoute(path, query),
    } satisfies MessageListActions
  }, [
    startEditing,
    regenerate,
    deleteMessages,
    setActiveBranch,
    reserveBranch,
    respondToolApproval,
    previewFile,
    latest,
  ])
}

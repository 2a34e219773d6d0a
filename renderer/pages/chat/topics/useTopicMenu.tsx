import type { Topic } from '@shared/data/topic'
import { BrushCleaningIcon, FolderInputIcon, SparklesIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { createAction, type ResolvedAction } from '@renderer/components/action-menus'
import { hasDraft } from '@renderer/components/composer/drafts'
import { EmojiIcon, popup } from '@renderer/components/kit'
import { refreshTopic } from '@renderer/conversation/actions/refreshTopic'
import { captureTopic } from '@renderer/conversation/capture/captureConversation'
import { getTopicMessagesForExport } from '@renderer/conversation/export'
import { useAssistants } from '@renderer/hooks/assistants'
import { useInvalidateCache } from '@renderer/hooks/dataApi'
import { finishTopicRenaming, startTopicRenaming, useTopicMutations } from '@renderer/hooks/topics'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { fetchMessagesSummary } from '@renderer/services/generate/generate'
import { ipcApi } from '@renderer/services/ipcApi'
import { telling } from '@renderer/services/tellFailure'
import { useConversationActions } from '@renderer/shell/conversation-shell'
import { useForgetConversations } from '@renderer/shell/navigation/useForgetConversations'

/** What only the list knows in which the menu opens. */
interface TopicPlace {
  isPinned: boolean
  togglePin: () => Promise<unknown>
  startRename?: () => void
  /** The topic is gone. */
  onRemoved: () => void
}

/** The one menu of a topic, wherever it is listed. A failure is told to the user. */
export function useTopicMenu() {
  const { t } = useTranslation()
  const { patchTopic, refreshTopics } = useTopicMutations()
  const { assistants } = useAssistants()
  const invalidate = useInvalidateCache()
  const { actionsOf, sharingOf } = useConversationActions('assistants')
  const forget = useForgetConversations('assistants')

  const nameOf = ({ name }: Topic) => name || t('chat.conversation.new')
  const ask = (title: string, content: string, okText: string) =>
    popup.confirm({ title, content, okText, okButtonProps: { danger: true } })

  const generateName = async ({ id }: Topic) => {
    startTopicRenaming(id)
    try {
      const summary = await fetchMessagesSummary({ messages: await getTopicMessagesForExport(id) })
      if (summary.text === null) throw new Error(summary.error)
      await patchTopic(id, { name: summary.text, isNameManuallyEdited: false })
    } finally {
      finishTopicRenaming(id)
    }
  }
  const clearMessages = async ({ id: topicId }: Topic) => {
    const isSure = await ask(
      t('chat.topics.clear_messages_title'),
      t('chat.topics.clear_messages_confirm'),
      t('common.delete'),
    )
    if (!isSure) return
    // An answer on its way would go on unseen, and the next question would wait for it.
    await ipcApi.request('ai.stream.abort', { topicId })
    await dataApiService.delete('/topics/:topicId/messages', { params: { topicId } })
    await refreshTopic(topicId, invalidate)
    await refreshTopics()
  }
  const remove = async (topic: Topic, onRemoved: () => void) => {
    const { id: topicId, activeNodeId } = topic
    const isEmpty = activeNodeId === null && !hasDraft(topicId)
    const title = t('chat.topics.delete_title', { name: nameOf(topic) })
    if (!isEmpty && !(await ask(title, t('chat.topics.delete_confirm'), t('common.delete')))) return
    await dataApiService.delete('/topics/:topicId', { params: { topicId } })
    forget([topicId])
    onRemoved()
    await refreshTopics()
  }

  const getActions = (topic: Topic, place: TopicPlace): ResolvedAction[] => {
    const named = { id: topic.id, name: nameOf(topic) }
    const isEmpty = topic.activeNodeId === null
    const written = { visible: !isEmpty, enabled: !isEmpty }
    const targets = assistants.filter(({ id }) => id !== topic.assistantId)
    const common = actionsOf({
      ...named,
      ...place,
      remove: () => remove(topic, place.onRemoved),
    })
    const entries = [
      ...common.rename,
      createAction({
        id: 'topic.auto-rename',
        label: t('chat.topics.auto_rename'),
        icon: <SparklesIcon aria-hidden />,
        availability: written,
        run: telling(() => generateName(topic)),
      }),
      common.pin,
      targets.length > 0 &&
        createAction({
          id: 'topic.move',
          label: t('chat.topics.move_to'),
          icon: <FolderInputIcon aria-hidden />,
          children: targets.map(({ id: assistantId, name, emoji }) =>
            createAction({
              id: `topic.move.${assistantId}`,
              label: name,
              icon: <EmojiIcon emoji={emoji} size={18} fontSize={12} />,
              run: telling(() => patchTopic(topic.id, { assistantId })),
            }),
          ),
        }),
      ...common.open,
      ...(isEmpty
        ? []
        : sharingOf({
            name: named.name,
            capture: (action) => captureTopic(topic, action),
            getMessages: () => getTopicMessagesForExport(named.id),
          })),
      createAction({
        id: 'topic.clear',
        label: t('chat.topics.clear_messages'),
        icon: <BrushCleaningIcon aria-hidden />,
        danger: true,
        group: 'danger',
        availability: written,
        run: telling(() => clearMessages(topic)),
      }),
      common.remove,
    ]
    return entries.filter((entry) => Boolean(entry)) as ResolvedAction[]
  }

  return {
    getActions,
    rename: (topicId: string, name: string) =>
      telling(() => patchTopic(topicId, { name, isNameManuallyEdited: true }))(),
    remove: (topic: Topic, onRemoved: () => void) => telling(() => remove(topic, onRemoved))(),
  }
}

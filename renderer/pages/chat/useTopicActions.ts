import type { Topic } from '@shared/data/topic'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { dropDraft, hasDraft } from '@renderer/components/composer/drafts'
import { popup, toast } from '@renderer/components/kit'
import { useTopicMutations } from '@renderer/hooks/topics'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { urlForTopic } from '@renderer/shell/navigation/conversationRoute'

/** What the topic list does with a topic. A failure is told to the user. */
export function useTopicActions() {
  const { t } = useTranslation()
  const { patchTopic, refreshTopics } = useTopicMutations()

  return useMemo(() => {
    const tell = (failure: unknown) =>
      void toast.error(formatErrorMessageWithPrefix(failure, t('chat.message.actions.failed')))
    return {
      openInNewWindow({ id, name }: Topic) {
        const tab = { id: crypto.randomUUID(), type: 'route', url: urlForTopic(id), title: name } as const
        ipcApi.request('tab.detach', tab).catch(tell)
      },
      rename(topicId: string, name: string) {
        patchTopic(topicId, { name, isNameManuallyEdited: true }).catch(tell)
      },
      async remove({ id: topicId, name, activeNodeId }: Topic, onGone: () => void): Promise<void> {
        let isSure = activeNodeId === null && !hasDraft(topicId)
        isSure ||= await popup.confirm({
          title: t('chat.topics.delete_title', { name: name || t('chat.conversation.new') }),
          content: t('chat.topics.delete_confirm'),
          okText: t('common.delete'),
          okButtonProps: { danger: true },
          // The row that had the focus may be gone.
          focusOnClose: () => focusRow(isSure ? undefined : topicId),
        })
        if (!isSure) return
        try {
          await dataApiService.delete('/topics/:topicId', { params: { topicId } })
          dropDraft(topicId)
          onGone()
          await refreshTopics()
        } catch (error) {
          tell(error)
        }
      },
    }
  }, [patchTopic, refreshTopics, t])
}

/** The row of a topic, or of the one that is open. */
function focusRow(topicId?: string): void {
  const row = topicId ? `[data-topic="${topicId}"]` : '[data-topic][aria-current=page]'
  document.querySelector<HTMLElement>(row)?.focus()
}

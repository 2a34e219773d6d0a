import { type RefObject, useCallback } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import type { MessageListRuntime } from '@renderer/components/message-list'

import type { TopicMessages } from './tree/useTopicMessages'

/** So many frames the list has to draw what was only just read. */
const PATIENCE = 30

/** Brings a message into sight, wherever it stands in the conversation, and says so when it is gone. */
export function useLocateMessage(
  list: RefObject<MessageListRuntime | null>,
  { refresh, loadUntil }: Pick<TopicMessages, 'refresh' | 'loadUntil'>,
): (messageId: string, isHighlighted?: boolean, words?: readonly string[]) => Promise<void> {
  const { t } = useTranslation()
  return useCallback(
    async (messageId, isHighlighted = true, words?: readonly string[]) => {
      const locate = () => list.current?.locateMessage(messageId, isHighlighted, words) ?? false
      // The list draws at once what it looks for, which it can't while React draws.
      await Promise.resolve()
      if (locate()) return
      // The topic may only just have turned to the branch that has it.
      const isThere = (await loadUntil(messageId)) || (await refresh(), await loadUntil(messageId))
      for (let frame = 0; isThere && frame < PATIENCE; frame++) {
        if (locate()) return
        await new Promise(requestAnimationFrame)
      }
      void toast.warning(t('chat.message.missing'))
    },
    [list, refresh, loadUntil, t],
  )
}

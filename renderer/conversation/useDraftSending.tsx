import type { UniqueModelId } from '@shared/data/model'
import { useState } from 'react'

import { composeMessage } from '@renderer/components/composer/composeMessage'
import { type ComposerDraft, joinDrafts } from '@renderer/components/composer/document/draft'
import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import { dropSentFiles, keepUntilSent } from '@renderer/components/composer/drafts'
import { QueuedFollowupsDock } from '@renderer/components/composer/followups/QueuedFollowupsDock'
import { useFollowupQueue } from '@renderer/components/composer/followups/useFollowupQueue'
import { useTopicStreamSlice } from '@renderer/hooks/topics'
import { tellFailure } from '@renderer/services/tellFailure'

import { sendFollowup } from './actions/sendFollowup'
import type { SendInput } from './useConversationRuntime'

interface DraftSendingOptions {
  topicId: string
  editor: ComposerEditor
  isTurnActive: boolean
  /** Who answers; absent: whoever answers in the conversation. */
  modelIds?: UniqueModelId[]
  /** Folders whose files needn't be copied for the reader. */
  accessiblePaths?: readonly string[]
  /** Answers whether the message is on its way. */
  onSend: (input: SendInput) => Promise<boolean>
  onStop: () => Promise<unknown>
}

/** Sends what was written: at once, or behind the running turn. What could not be sent comes back to the editor. */
export function useDraftSending(options: DraftSendingOptions) {
  const { topicId, editor, isTurnActive, modelIds, accessiblePaths, onSend, onStop } = options
  const { queue, items, ...waiting } = useFollowupQueue(topicId, sendFollowup)
  // No answer is coming that what waits could follow.
  const isLeft = useTopicStreamSlice(
    topicId,
    (turn) => turn?.status === 'error' || turn?.status === 'aborted',
  )
  const isPaused = waiting.isPaused || waiting.isStopped || waiting.heldBy === 'error' || isLeft
  const [isSending, setIsSending] = useState(false)

  /** Before what was written meanwhile. */
  const giveBack = (draft: ComposerDraft) => editor.setDraft(joinDrafts(draft, editor.draft))
  const begin = async <Result,>(work: () => Promise<Result>) => {
    queue.serve()
    setIsSending(true)
    try {
      return await work()
    } finally {
      setIsSending(false)
    }
  }
  /** Sends a draft in a way of its own; what is written meanwhile waits for its turn. */
  const sendBy = <Result,>(draft: ComposerDraft, work: () => Promise<Result>): Promise<Result> => {
    const sent = begin(work)
    keepUntilSent(topicId, draft, sent)
    return sent
  }
  const sendNow = (draft: ComposerDraft) =>
    sendBy(draft, async () => {
      const { text, userMessageParts } = await composeMessage(draft, { accessiblePaths })
      return onSend({ text, options: { userMessageParts, mentionedModels: modelIds } })
    })
  const send = async (draft: ComposerDraft) => {
    editor.clear()
    try {
      if (isTurnActive || isSending) queue.enqueue({ draft, modelIds, accessiblePaths })
      else if (await sendNow(draft)) dropSentFiles(draft)
      else giveBack(draft)
    } catch (error) {
      giveBack(draft)
      tellFailure(error, 'chat.input.send_failed')
    }
  }
  const stop = () => {
    if (!isTurnActive) return
    queue.stop()
    onStop().catch((error: unknown) => tellFailure(error, 'chat.message.actions.failed'))
  }
  const edit = async (id: string) => {
    const item = await queue.take(id)
    if (item) giveBack(item.draft)
    editor.focusEnd()
  }
  const queueContent = (
    <QueuedFollowupsDock
      items={items}
      isPaused={isPaused}
      onTogglePause={() => queue.setPaused(!isPaused)}
      onSteer={(id) => void queue.steer(id)}
      onEdit={(id) => void edit(id)}
      onRemove={(id) => void queue.take(id)}
      onReorder={queue.reorder}
    />
  )
  return { send, sendBy, stop, queueContent }
}

import type { MessagePart } from '@shared/data/message'
import { useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandRuntime } from '@renderer/command'
import { composeMessage } from '@renderer/components/composer/composeMessage'
import { type ComposerDraft, joinDrafts } from '@renderer/components/composer/document/draft'
import { replaceComposerEditableMessageParts } from '@renderer/components/composer/editMessage'
import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import { EditingHeader } from '@renderer/components/composer/surface/EditingHeader'
import { ComposerSurface } from '@renderer/components/composer/surface/ComposerSurface'
import { QueuedFollowupsDock } from '@renderer/components/composer/followups/QueuedFollowupsDock'
import { useFollowupQueue } from '@renderer/components/composer/followups/useFollowupQueue'
import { usePinnedTools } from '@renderer/components/composer/toolbar/usePinnedTools'
import { toast } from '@renderer/components/kit'
import type { SendInput } from '@renderer/conversation/actions/useChatRuntimeState'
import { useChatWriteActions } from '@renderer/conversation/actions/useChatWriteActions'
import type { TopicMessages } from '@renderer/conversation/tree/useTopicMessages'
import { sendFollowup } from '@renderer/conversation/actions/sendFollowup'
import { useReferenceMenu } from '@renderer/conversation/references/useReferenceMenu'
import { useAssistant } from '@renderer/hooks/assistants'
import type { RendererTopic } from '@renderer/hooks/topics'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'

import { ContextControls } from '../ContextControls'
import { SelectedModels } from './SelectedModels'
import { useChatTools } from './useChatTools'
import type { EditedMessage, useMessageEditing } from './useMessageEditing'
import { useSelectedModels } from './useSelectedModels'

interface ComposerProps {
  topic: RendererTopic
  history: TopicMessages
  editor: ComposerEditor
  editing: ReturnType<typeof useMessageEditing>
  isTurnActive: boolean
  onLocate: (messageId: string) => unknown
  /** Answers whether the message is on its way. */
  onSend: (input: SendInput) => Promise<boolean>
  onStop: () => Promise<unknown>
}

export function Composer(props: ComposerProps) {
  const { topic, history, editor, editing, isTurnActive, onLocate, onSend, onStop } = props
  const { edited, stopEditing } = editing
  const { t } = useTranslation()
  const commands = useCommandRuntime()
  const { isModelMissing } = useAssistant(topic.assistantId)
  const { tools: chatTools, ...paste } = useChatTools(editor, topic.assistantId)
  const tools = usePinnedTools('chat.input.pinned_tools.chat', chatTools)
  const menus = useReferenceMenu(editor, 'topic', topic.id)
  const { models, modelIds, setModels } = useSelectedModels(topic.id)
  const [isSending, setIsSending] = useState(false)
  useEffect(() => editor.focus(), [editor])
  useEffect(
    () =>
      EventEmitter.on(EVENT_NAMES.FOCUS_CHAT_COMPOSER, ({ topicId }: { topicId: string }) => {
        if (topicId === topic.id) editor.focus()
      }),
    [editor, topic.id],
  )

  const { editAndResend, editMessage } = useChatWriteActions({ topic, history, isTurnActive })
  const { queue, items, isPaused } = useFollowupQueue(topic.id, sendFollowup)

  const send = async (draft: ComposerDraft) => {
    if (isModelMissing && !modelIds) return commands.execute('chat.model.select')
    if (edited) return resend(edited, draft)
    if (isTurnActive || isSending) {
      queue.enqueue({ draft, modelIds })
      return editor.clear()
    }
    editor.clear()
    queue.serve()
    setIsSending(true)
    try {
      const { text, userMessageParts } = await composeMessage(draft)
      if (!(await onSend({ text, options: { userMessageParts, mentionedModels: modelIds } })))
        giveBack(editor, draft)
    } catch (error) {
      giveBack(editor, draft)
      void toast.error(formatErrorMessageWithPrefix(error, t('chat.input.send_failed')))
    }
    setIsSending(false)
  }
  const resend = async ({ message, parts, fileParts }: EditedMessage, draft: ComposerDraft) => {
    try {
      const { userMessageParts } = await composeMessage(draft, { sentFiles: fileParts })
      const replace = (old: readonly MessagePart[]) =>
        replaceComposerEditableMessageParts(old, userMessageParts)
      if (message.role === 'user') await editAndResend(message.id, replace(parts))
      else await editMessage(message.id, replace)
      stopEditing()
    } catch (error) {
      void toast.error(formatErrorMessageWithPrefix(error, t('chat.input.send_failed')))
    }
  }
  const edit = async (id: string) => {
    const item = await queue.take(id)
    if (item) giveBack(editor, item.draft)
    editor.focusEnd()
  }
  const stop = () => {
    if (!isTurnActive) return
    onStop().catch((error: unknown) =>
      toast.error(formatErrorMessageWithPrefix(error, t('chat.message.actions.failed'))),
    )
  }
  useKeysAnywhere(editor, stop)

  return (
    <ComposerSurface
      editor={editor}
      placeholder={t('chat.input.placeholder')}
      isLoading={isTurnActive}
      onPause={stop}
      onKeyDown={({ key }) => {
        if (key !== 'Escape') return false
        if (edited) stopEditing()
        else stop()
        return true
      }}
      header={
        edited && <EditingHeader onLocate={() => void onLocate(edited.message.id)} onCancel={stopEditing} />
      }
      queueContent={
        <QueuedFollowupsDock
          items={items}
          isPaused={isPaused}
          onTogglePause={() => queue.setPaused(!isPaused)}
          onSteer={(id) => void queue.steer(id)}
          onEdit={(id) => void edit(id)}
          onRemove={(id) => void queue.take(id)}
          onReorder={queue.reorder}
        />
      }
      menus={menus}
      {...paste}
      {...tools}
      onSendDraft={(draft) => void send(draft)}
      controls={
        <>
          <SelectedModels models={models} onChange={setModels} onClose={editor.focus} />
          <ContextControls topic={topic} onClose={editor.focus} />
        </>
      }
    />
  )
}

/** Before what was written meanwhile. */
function giveBack(editor: ComposerEditor, draft: ComposerDraft): void {
  editor.setDraft(joinDrafts(draft, editor.draft))
}

/** What takes the keys for itself. */
const OTHERS =
  'input, textarea, select, [contenteditable=true], [role=dialog], [role=alertdialog], [role=menu]'

/** Whoever presses a key without having chosen a field means the conversation: letters are for the next message. */
function useKeysAnywhere(editor: ComposerEditor, onEscape: () => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || (event.target as HTMLElement).closest(OTHERS)) return
    const { key, ctrlKey, metaKey, altKey } = event
    if (key === 'Escape') onEscape()
    else if (key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey) editor.focus()
  })
  useEffect(() => {
    const handle = (event: KeyboardEvent) => press(event)
    window.addEventListener('keydown', handle)
    return () => window.removeEventListener('keydown', handle)
  }, [])
}

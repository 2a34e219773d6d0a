import type { MessagePart } from '@shared/data/message'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandRuntime } from '@renderer/command'
import { composeMessage } from '@renderer/components/composer/composeMessage'
import type { ComposerDraft } from '@renderer/components/composer/document/draft'
import { dropSentFiles } from '@renderer/components/composer/drafts'
import { replaceComposerEditableMessageParts } from '@renderer/components/composer/editMessage'
import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import { EditingHeader } from '@renderer/components/composer/surface/EditingHeader'
import { ComposerSurface } from '@renderer/components/composer/surface/ComposerSurface'
import { usePinnedTools } from '@renderer/components/composer/toolbar/usePinnedTools'
import { tellFailure } from '@renderer/components/error/tellFailure'
import { askToDrop } from '@renderer/components/kit'
import type { SendInput } from '@renderer/conversation/useConversationRuntime'
import { useDraftSending } from '@renderer/conversation/useDraftSending'
import { useKeysAnywhere } from '@renderer/conversation/useKeysAnywhere'
import { useChatWriteActions } from '@renderer/conversation/actions/useChatWriteActions'
import { isRenderableConversationMessage } from '@renderer/conversation/tree/messageTree'
import type { TopicMessages } from '@renderer/conversation/tree/useTopicMessages'
import { useReferenceMenu } from '@renderer/conversation/references/useReferenceMenu'
import { useAssistant } from '@renderer/hooks/assistants'
import type { RendererTopic } from '@renderer/hooks/topics'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'

import { ContextControls } from '../ContextControls'
import { BranchHeader } from './BranchHeader'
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
  onFollow: () => void
  /** Answers whether the message is on its way. */
  onSend: (input: SendInput) => Promise<boolean>
  onStop: () => Promise<unknown>
}

export function Composer(props: ComposerProps) {
  const { topic, history, editor, editing, isTurnActive, onLocate, onFollow, onSend, onStop } = props
  const { edited, stopEditing } = editing
  const { t } = useTranslation()
  const commands = useCommandRuntime()
  const { model, isModelMissing } = useAssistant(topic.assistantId)
  const { tools: chatTools, ...paste } = useChatTools(editor, topic.assistantId)
  const tools = usePinnedTools('chat.input.pinned_tools.chat', chatTools)
  const menus = useReferenceMenu(editor, 'topic', topic.id)
  const { models, modelIds, setModels } = useSelectedModels(topic.id)
  useEffect(() => editor.focus(), [editor])
  useEffect(
    () =>
      EventEmitter.on(EVENT_NAMES.FOCUS_CHAT_COMPOSER, ({ topicId }: { topicId: string }) => {
        if (topicId === topic.id) editor.focus()
      }),
    [editor, topic.id],
  )

  const { editAndResend, editMessage } = useChatWriteActions({ topic, history, isTurnActive })
  const { send, stop, queueContent } = useDraftSending({
    topicId: topic.id,
    editor,
    isTurnActive,
    modelIds,
    onSend,
    onStop,
  })
  const sendOrResend = (draft: ComposerDraft) => {
    if (isModelMissing && !modelIds) return commands.execute('chat.model.select')
    return edited ? resend(edited, draft) : send(draft)
  }
  const resend = async ({ message, parts, fileParts }: EditedMessage, draft: ComposerDraft) => {
    try {
      const { userMessageParts } = await composeMessage(draft, { sentFiles: fileParts })
      const replace = (old: readonly MessagePart[]) =>
        replaceComposerEditableMessageParts(old, userMessageParts)
      if (message.role === 'user') {
        await editAndResend(message.id, replace(parts))
        onFollow()
      } else await editMessage(message.id, replace)
      stopEditing()
      dropSentFiles(draft)
    } catch (error) {
      tellFailure(error, 'chat.input.send_failed')
    }
  }
  const leaveEditing = async () => {
    if (!editor.isLentChanged || (await askToDrop())) stopEditing()
  }
  useKeysAnywhere(editor, stop)
  const last = history.uiMessages.at(-1)
  const begun = last && !isTurnActive && !isRenderableConversationMessage(last) ? last : undefined

  return (
    <ComposerSurface
      editor={editor}
      placeholder={t('chat.input.placeholder')}
      isLoading={isTurnActive}
      onPause={stop}
      onKeyDown={({ key }) => {
        if (key !== 'Escape') return false
        if (edited) void leaveEditing()
        else stop()
        return true
      }}
      header={
        edited ? (
          <EditingHeader
            onLocate={() => void onLocate(edited.message.id)}
            onCancel={() => void leaveEditing()}
          />
        ) : (
          begun && <BranchHeader topicId={topic.id} messageId={begun.id} onLeave={editor.focus} />
        )
      }
      queueContent={queueContent}
      menus={menus}
      {...paste}
      {...tools}
      onSendDraft={(draft) => void sendOrResend(draft)}
      controls={
        <>
          <SelectedModels own={model} models={models} onChange={setModels} onClose={editor.focus} />
          <ContextControls topic={topic} onClose={editor.focus} />
        </>
      }
    />
  )
}

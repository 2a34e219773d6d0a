import type { MessagePart } from '@shared/data/message'
import { useEffect, useMemo, useRef } from 'react'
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
import { ApiRetryNotice } from '@renderer/conversation/ApiRetryNotice'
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
import { tellFailure } from '@renderer/services/tellFailure'

import { ContextControls } from '../ContextControls'
import { BranchHeader } from './BranchHeader'
import { SelectedModels } from './SelectedModels'
import { useChatTools } from './useChatTools'
import type { EditedMessage, useMessageEditing } from './useMessageEditing'
import { useNewContextTool } from './useNewContextTool'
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

const HASTE_MS = 700

export function Composer(props: ComposerProps) {
  const { topic, history, editor, editing, isTurnActive, onLocate, onFollow, onSend, onStop } = props
  const { edited, stopEditing, leaveEditing, resumeEditing } = editing
  const { t } = useTranslation()
  const commands = useCommandRuntime()
  const { model, isModelMissing } = useAssistant(topic.assistantId)
  const { models, modelIds, setModels } = useSelectedModels(topic.id)
  const { tools: chatTools, ...paste } = useChatTools(editor, topic.assistantId, models)
  const { editAndResend, editMessage, startNewContext } = useChatWriteActions({
    topic,
    history,
    isTurnActive,
    scrollToBottom: onFollow,
  })
  const newContext = useNewContextTool({ history, isTurnActive, onToggle: startNewContext })
  const tools = usePinnedTools(
    'chat.input.pinned_tools.chat',
    useMemo(() => [...chatTools, newContext], [chatTools, newContext]),
  )
  const menus = useReferenceMenu(editor, 'topic', topic.id)
  useEffect(() => editor.focus(), [editor])
  useEffect(
    () =>
      EventEmitter.on(EVENT_NAMES.FOCUS_CHAT_COMPOSER, ({ topicId }: { topicId: string }) => {
        if (topicId === topic.id) editor.focus()
      }),
    [editor, topic.id],
  )

  const { send, sendBy, stop, queueContent } = useDraftSending({
    topicId: topic.id,
    editor,
    isTurnActive,
    modelIds,
    onSend,
    onStop,
  })
  /** The draft that waited behind an edited message, as it came back. */
  const returned = useRef<{ draft: ComposerDraft; at: number }>(undefined)
  const sendOrResend = (draft: ComposerDraft) => {
    const { current: back } = returned
    // The second press of a hasty Enter was meant for the edited message.
    if (back?.draft === draft && Date.now() - back.at < HASTE_MS) return undefined
    if (isModelMissing && !modelIds) return commands.execute('chat.model.select')
    return edited ? resend(edited, draft) : send(draft)
  }
  const resend = async (edit: EditedMessage, draft: ComposerDraft) => {
    // The field is free at once: the next words are for the next message.
    stopEditing()
    returned.current = { draft: editor.draft, at: Date.now() }
    try {
      const replace = () => replaceMessage(edit, draft)
      await (edit.message.role === 'user' ? sendBy(draft, replace) : replace())
      dropSentFiles(draft)
    } catch (error) {
      resumeEditing(edit, draft)
      tellFailure(error, 'chat.input.send_failed')
    }
  }
  const replaceMessage = async ({ message, parts, fileParts }: EditedMessage, draft: ComposerDraft) => {
    const { userMessageParts } = await composeMessage(draft, { sentFiles: fileParts })
    const replace = (old: readonly MessagePart[]) =>
      replaceComposerEditableMessageParts(old, userMessageParts)
    if (message.role !== 'user') return editMessage(message.id, replace)
    await editAndResend(message.id, replace(parts), modelIds)
    onFollow()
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
          <>
            <ApiRetryNotice cacheKey={`topic.api_retry.${topic.id}`} />
            {begun && <BranchHeader topicId={topic.id} messageId={begun.id} onLeave={editor.focus} />}
          </>
        )
      }
      queueContent={queueContent}
      menus={menus}
      {...paste}
      {...tools}
      onSendDraft={(draft) => void sendOrResend(draft)}
      controls={
        <>
          <SelectedModels own={model} models={models} onChange={setModels} onClose={editor.focusAgain} />
          <ContextControls topic={topic} onClose={editor.focusAgain} />
        </>
      }
    />
  )
}

import { type Agent, type AgentSession, buildAgentSessionTopicId } from '@shared/data/agent'
import type { UniqueModelId } from '@shared/data/model'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { composeMessage } from '@renderer/components/composer/composeMessage'
import { type ComposerDraft, joinDrafts } from '@renderer/components/composer/document/draft'
import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import { QueuedFollowupsDock } from '@renderer/components/composer/followups/QueuedFollowupsDock'
import { useFollowupQueue } from '@renderer/components/composer/followups/useFollowupQueue'
import { ComposerSurface } from '@renderer/components/composer/surface/ComposerSurface'
import { usePinnedTools } from '@renderer/components/composer/toolbar/usePinnedTools'
import { toast } from '@renderer/components/kit'
import { sendFollowup } from '@renderer/conversation/actions/sendFollowup'
import type { SendInput } from '@renderer/conversation/actions/useChatRuntimeState'
import { useReferenceMenu } from '@renderer/conversation/references/useReferenceMenu'
import { useModelById } from '@renderer/hooks/models'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { useOptionalRightPanelState } from '@renderer/shell/conversation-shell'

import { FILES } from '../rightPane/SessionRightPane'
import { ContextUsageRing } from './ContextUsageRing'
import { PermissionModeControl } from './PermissionModeControl'
import { SessionActivity } from './SessionActivity'
import { SessionControls } from './SessionControls'
import { useAgentTools } from './useAgentTools'
import { WorkspaceWarning } from './WorkspaceWarning'

interface AgentComposerProps {
  session: AgentSession
  agent: Agent
  editor: ComposerEditor
  /** Nothing was said yet. */
  isNew: boolean
  isTurnActive: boolean
  /** Answers whether the message is on its way. */
  onSend: (input: SendInput) => Promise<boolean>
  onStop: () => Promise<unknown>
}

export function AgentComposer(props: AgentComposerProps) {
  const { session, agent, editor, isNew, isTurnActive, onSend, onStop } = props
  const { t } = useTranslation()
  const topicId = buildAgentSessionTopicId(session.id)
  const { tools: agentTools, ...paste } = useAgentTools(session, agent)
  const tools = usePinnedTools('chat.input.pinned_tools.agent', agentTools)
  const { model } = useModelById(agent.model as UniqueModelId | null)
  const menus = useReferenceMenu(editor, 'session', session.id)
  const { queue, items, isPaused } = useFollowupQueue(topicId, sendFollowup)
  const [isSending, setIsSending] = useState(false)
  // A draft goes on where it ends.
  useEffect(() => editor.focusEnd(), [editor])

  const rightPane = useOptionalRightPanelState()
  // A file that fills the page needs all the room.
  const isBelowFile = rightPane?.presentationMaximized && rightPane.isActive(FILES)
  const accessiblePaths = [session.workspace.path]
  const giveBack = (draft: ComposerDraft) => editor.setDraft(joinDrafts(draft, editor.draft))
  const send = async (draft: ComposerDraft) => {
    editor.clear()
    if (isTurnActive || isSending) return queue.enqueue({ draft, accessiblePaths })
    queue.serve()
    setIsSending(true)
    try {
      const { text, userMessageParts } = await composeMessage(draft, { accessiblePaths })
      if (!(await onSend({ text, options: { userMessageParts } }))) giveBack(draft)
    } catch (error) {
      giveBack(draft)
      void toast.error(formatErrorMessageWithPrefix(error, t('chat.input.send_failed')))
    }
    setIsSending(false)
  }
  const edit = async (id: string) => {
    const item = await queue.take(id)
    if (item) giveBack(item.draft)
    editor.focusEnd()
  }
  const stop = () => {
    if (!isTurnActive) return
    onStop().catch((error: unknown) =>
      toast.error(formatErrorMessageWithPrefix(error, t('chat.message.actions.failed'))),
    )
  }
  return (
    <ComposerSurface
      editor={editor}
      placeholder={t(isTurnActive ? 'agent.input.placeholder_working' : 'agent.input.placeholder')}
      isLoading={isTurnActive}
      isCompactWhenSingleLine={isBelowFile}
      sendDisabled={!agent.model}
      sendBlockedReason={t('chat.input.model_required')}
      onPause={stop}
      onKeyDown={({ key }) => {
        if (key !== 'Escape') return false
        stop()
        return true
      }}
      header={
        <>
          {session.workspace.type === 'user' && <WorkspaceWarning path={session.workspace.path} />}
          <SessionActivity sessionId={session.id} />
        </>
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
          <PermissionModeControl agent={agent} onClose={editor.focus} />
          <ContextUsageRing sessionId={session.id} model={model} />
          <SessionControls session={session} agent={agent} isNew={isNew} onClose={editor.focus} />
        </>
      }
    />
  )
}

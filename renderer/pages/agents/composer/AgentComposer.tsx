import { type Agent, type AgentSession, buildAgentSessionTopicId } from '@shared/data/agent'
import type { UniqueModelId } from '@shared/data/model'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandRuntime } from '@renderer/command'
import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import { ComposerSurface } from '@renderer/components/composer/surface/ComposerSurface'
import { usePinnedTools } from '@renderer/components/composer/toolbar/usePinnedTools'
import type { SendInput } from '@renderer/conversation/useConversationRuntime'
import { useDraftSending } from '@renderer/conversation/useDraftSending'
import { useKeysAnywhere } from '@renderer/conversation/useKeysAnywhere'
import { useReferenceMenu } from '@renderer/conversation/references/useReferenceMenu'
import { useModelById } from '@renderer/hooks/models'
import { useOptionalRightPanelState } from '@renderer/shell/conversation-shell'

import { FILES } from '../rightPane/SessionRightPane'
import { ContextUsageRing } from './ContextUsageRing'
import { PermissionModeControl } from './PermissionModeControl'
import { SessionActivity } from './SessionActivity'
import { SessionControls } from './SessionControls'
import { useAgentAtHand } from './useAgentAtHand'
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
  const commands = useCommandRuntime()
  const { tools: agentTools, ...paste } = useAgentTools(session, agent)
  const tools = usePinnedTools('chat.input.pinned_tools.agent', agentTools)
  const { model } = useModelById(agent.model as UniqueModelId | null)
  const menus = useReferenceMenu(editor, 'session', session.id)
  useAgentAtHand(session.id, editor)
  // A draft goes on where it ends.
  useEffect(() => editor.focusEnd(), [editor])

  const rightPane = useOptionalRightPanelState()
  // A file that fills the page needs all the room.
  const isBelowFile = rightPane?.presentationMaximized && rightPane.isActive(FILES)
  const { send, stop, queueContent } = useDraftSending({
    topicId: buildAgentSessionTopicId(session.id),
    editor,
    isTurnActive,
    accessiblePaths: [session.workspace.path],
    onSend,
    onStop,
  })
  // Also while a question has the composer's place.
  useKeysAnywhere(editor, stop)
  return (
    <ComposerSurface
      editor={editor}
      placeholder={t(isTurnActive ? 'agent.input.placeholder_working' : 'agent.input.placeholder')}
      isLoading={isTurnActive}
      isCompactWhenSingleLine={isBelowFile}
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
      queueContent={queueContent}
      menus={menus}
      {...paste}
      {...tools}
      onSendDraft={(draft) => (agent.model ? void send(draft) : commands.execute('chat.model.select'))}
      controls={
        <>
          <PermissionModeControl sessionId={session.id} agent={agent} onClose={editor.focusAgain} />
          <ContextUsageRing sessionId={session.id} model={model} />
          <SessionControls session={session} agent={agent} isNew={isNew} onClose={editor.focusAgain} />
        </>
      }
    />
  )
}

import type { Agent, AgentSession, AgentSessionWorkspaceSource, AgentWorkspace } from '@shared/data/agent'
import type { UniqueModelId } from '@shared/data/model'
import { nameOfPath } from '@shared/utils/nameOfPath'
import { FolderIcon, FolderPlusIcon } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'

import { openResourceEditDialog } from '@renderer/components/assistants/dialogs'
import { AgentSelector } from '@renderer/components/assistants/selector'
import { renderAgentEntityIcon } from '@renderer/components/entity-icon'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '@renderer/components/kit'
import { useSessionMutations } from '@renderer/hooks/agents'
import { useQuery } from '@renderer/hooks/dataApi'
import { isAgentModel, useModelById } from '@renderer/hooks/models'
import { usePersistCache } from '@renderer/hooks/useCache'
import { labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'
import {
  ContextButton,
  ContextModelPicker,
  ConversationTopBarPortal,
} from '@renderer/shell/conversation-shell'

import { useModelSwitch } from './useModelSwitch'

interface SessionControlsProps {
  session: AgentSession
  agent: Agent
  /** Nothing was said yet. */
  isNew: boolean
  /** A choice was made, or none: back to writing. */
  onClose: () => void
}

/** Who works in this session and where, at the top of it. Draws nothing while the user types. */
export const SessionControls = memo(function SessionControls(props: SessionControlsProps) {
  return (
    <ConversationTopBarPortal>
      <AgentControl {...props} />
      <ModelControl {...props} />
      <WorkspaceControl {...props} />
    </ConversationTopBarPortal>
  )
})

/** Who has begun a session ends it: later the agent can only be edited. */
function AgentControl({ session, agent, isNew, onClose }: SessionControlsProps) {
  const { t } = useTranslation()
  const { updateSession } = useSessionMutations()
  const tell = useTell()
  const trigger = (
    <ContextButton
      aria-label={labelled(t('common.agent'), agent.name)}
      icon={renderAgentEntityIcon('emoji', agent)}
      label={agent.name}
      hasMenu={isNew}
      className="font-semibold"
      onClick={isNew ? undefined : () => openResourceEditDialog({ kind: 'agent', id: agent.id })}
    />
  )
  if (!isNew) return trigger
  return (
    <AgentSelector
      value={agent.id}
      side="bottom"
      onChange={(agentId) => {
        if (agentId !== agent.id) updateSession(session.id, { agentId }).catch(tell)
      }}
      onOpenChange={(isOpen) => {
        if (!isOpen) onClose()
      }}
      trigger={trigger}
    />
  )
}

function ModelControl({ agent, isNew, onClose }: SessionControlsProps) {
  const { t } = useTranslation()
  const switchModel = useModelSwitch(agent, isNew)
  const { model } = useModelById(agent.model as UniqueModelId | null)
  const tell = useTell()
  return (
    <ContextModelPicker
      model={model}
      fallback={agent.modelName ?? t('chat.input.model_required')}
      filter={isAgentModel}
      onSelect={(chosen) => void switchModel(chosen).catch(tell)}
      onClose={onClose}
    />
  )
}

const NO_FOLDER = 'system'
const nameOf = ({ name, path }: AgentWorkspace) => name || nameOfPath(path)

/** The folder of a session holds for good once the first message is sent. */
function WorkspaceControl({ session, isNew, onClose }: SessionControlsProps) {
  const { t } = useTranslation()
  const { setSessionWorkspace, workspaceOfFolder } = useSessionMutations()
  const [, setLastWorkspace] = usePersistCache('ui.agent.last_used_workspace')
  const { data: workspaces = [] } = useQuery('/agent-workspaces', { enabled: isNew })
  const tell = useTell()
  const { workspace } = session
  const isUsers = workspace.type === 'user'

  const change = async (source: AgentSessionWorkspaceSource) => {
    await setSessionWorkspace(session.id, source)
    setLastWorkspace(source)
  }
  const chooseFolder = async () => {
    const path = await window.api.file.selectFolder()
    if (!path) return
    const { id } = await workspaceOfFolder(path)
    await change({ type: 'user', workspaceId: id })
  }
  const label = isUsers ? nameOf(workspace) : t('agent.session.group.no_workdir')
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild disabled={!isNew}>
        <ContextButton
          title={workspace.path}
          aria-label={labelled(t('agent.session.workspace'), label)}
          icon={<FolderIcon aria-hidden />}
          label={label}
          hasMenu={isNew}
          className="text-muted-foreground disabled:pointer-events-auto disabled:opacity-100"
        />
      </DropdownMenuTrigger>
      <DropdownMenuContent
        align="start"
        onCloseAutoFocus={(event) => {
          event.preventDefault()
          onClose()
        }}
      >
        <DropdownMenuRadioGroup
          value={isUsers ? workspace.id : NO_FOLDER}
          onValueChange={(id) =>
            void change(id === NO_FOLDER ? { type: 'system' } : { type: 'user', workspaceId: id }).catch(tell)
          }
        >
          {workspaces.map((each) => (
            <DropdownMenuRadioItem key={each.id} value={each.id} title={each.path}>
              {nameOf(each)}
            </DropdownMenuRadioItem>
          ))}
          <DropdownMenuRadioItem value={NO_FOLDER}>
            {t('agent.session.group.no_workdir')}
          </DropdownMenuRadioItem>
        </DropdownMenuRadioGroup>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={() => void chooseFolder().catch(tell)}>
          <FolderPlusIcon aria-hidden />
          {t('agent.session.choose_folder')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

function useTell() {
  return (error: unknown) => tellFailure(error, 'agent.session.update.error.failed')
}

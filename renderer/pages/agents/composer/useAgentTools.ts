import type { Agent, AgentSession } from '@shared/data/agent'
import type { ThinkingOption, UniqueModelId } from '@shared/data/model'
import { useCallback, useMemo } from 'react'

import { useComposerFileCapabilities } from '@renderer/components/composer/attachments/useComposerFileCapabilities'
import {
  useNewSessionTool,
  usePermissionModeTool,
  useSlashCommandTools,
} from '@renderer/components/composer/tools/agentTools'
import { useAttachmentTool } from '@renderer/components/composer/tools/useAttachmentTool'
import { useMcpTool } from '@renderer/components/composer/tools/useMcpTool'
import { useNotesTool } from '@renderer/components/composer/tools/useNotesTool'
import { usePromptsTool } from '@renderer/components/composer/tools/usePromptsTool'
import { useReasoningEffortTool } from '@renderer/components/composer/tools/useReasoningEffortTool'
import { useSkillsTool } from '@renderer/components/composer/tools/useSkillsTool'
import { useAgentMutations } from '@renderer/hooks/agents'
import { useModelById } from '@renderer/hooks/models'

import { usePermissionMode } from './usePermissionMode'

/** What can be brought into a message for an agent, and what the agent may do. */
export function useAgentTools(session: AgentSession, agent: Agent) {
  const { id, model: modelId, mcps, configuration } = agent
  const { updateAgent } = useAgentMutations()
  const { model } = useModelById(modelId as UniqueModelId | null)
  const { supportedExts } = useComposerFileCapabilities(model)
  const attachment = useAttachmentTool(supportedExts)
  const prompts = usePromptsTool()
  const notes = useNotesTool()
  const { mode, changeMode } = usePermissionMode(session.id, agent)
  const permissions = usePermissionModeTool(mode, changeMode)
  const thinking = useReasoningEffortTool(
    model,
    configuration?.reasoning_effort,
    useCallback(
      (reasoning_effort: ThinkingOption) => updateAgent(id, { configuration: { reasoning_effort } }),
      [updateAgent, id],
    ),
  )
  const mcp = useMcpTool({
    owner: useMemo(() => ({ kind: 'agent', id }), [id]),
    mode: 'manual',
    serverIds: mcps,
    onChange: useCallback((serverIds: string[]) => updateAgent(id, { mcps: serverIds }), [updateAgent, id]),
  })
  const newSession = useNewSessionTool()
  const { tool: skills, resolveSkill } = useSkillsTool({ agentId: id, workdir: session.workspace.path })
  const commands = useSlashCommandTools(session.id)
  const tools = useMemo(
    () => [
      ...newSession,
      attachment,
      skills,
      permissions,
      ...(thinking ? [thinking] : []),
      prompts,
      notes,
      mcp,
      ...commands,
    ],
    [newSession, attachment, skills, permissions, thinking, prompts, notes, mcp, commands],
  )
  return { tools, supportedExts, resolveSkill }
}

import type { CanUseTool, Options } from '@anthropic-ai/claude-agent-sdk'

import { application } from '../../core/application'
import { steerHooks } from '../session/steerHooks'
import type { SessionContext } from './SessionContext'
import { toolApprovalRegistry } from './toolApprovals'

export type ToolPermissions = Pick<
  Options,
  | 'permissionMode'
  | 'allowDangerouslySkipPermissions'
  | 'canUseTool'
  | 'hooks'
  | 'allowedTools'
  | 'disallowedTools'
>

/** Who decides about the calls of tools, and how. */
export async function buildToolPermissions({ agent, session }: SessionContext): Promise<ToolPermissions> {
  return {
    permissionMode: (agent.configuration?.permission_mode ?? 'default') as ToolPermissions['permissionMode'],
    canUseTool: askThePerson(session.id),
    hooks: steerHooks(session.id),
  }
}

const askThePerson =
  (sessionId: string): CanUseTool =>
  (toolName, input, { signal, toolUseID: toolCallId }) =>
    new Promise((resolve) => {
      const approvalId = crypto.randomUUID()
      const presentation = 'stream'
      toolApprovalRegistry.register({
        approvalId,
        sessionId,
        toolCallId,
        toolName,
        originalInput: input,
        presentation,
        signal,
        resolve,
      })
      application
        .get('AgentSessionRuntimeService')
        .presentToolApproval(sessionId, { approvalId, toolCallId, toolName, input, presentation })
    })

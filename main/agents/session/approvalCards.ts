import { serializeError } from '@shared/ai/serializedError'
import type { ApprovalDecision, MessagePart } from '@shared/data/message'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'
import type { ToolApprovalRequest } from '../settings/SessionContext'
import type { TurnContent } from './Turn'

const logger = loggerService.withContext('AgentSessionRuntimeService')

/**
 * Questions about tools that stand in messages of their own, since no answer is on its way in which they could be
 * asked. The messages stay; who waits for them doesn't, so the open ones are remembered beyond the end of the program.
 */
interface ApprovalCard {
  approvalId: string
  sessionId: string
  messageId: string
}

/** False when it can't be stored. */
export function openApprovalCard(
  sessionId: string,
  { approvalId, toolCallId, toolName, input, explanation }: ToolApprovalRequest,
  { options, messageSnapshot }: Pick<TurnContent, 'options' | 'messageSnapshot'>,
): boolean {
  const part = {
    type: `tool-${toolName}`,
    toolCallId,
    state: 'approval-requested',
    input,
    approval: { id: approvalId, ...(explanation && { requestReason: explanation }) },
    callProviderMetadata: { zentri: { transport: 'claude-agent', toolName } },
  } as MessagePart
  try {
    const { id: messageId } = agentSessionMessageService.saveMessage(
      {
        sessionId,
        message: { role: 'assistant', data: { parts: [part] }, modelId: options.modelId, messageSnapshot },
      },
      { publishDataChange: true },
    )
    change((cards) => [...cards, { approvalId, sessionId, messageId }])
    return true
  } catch (error) {
    logger.error('Failed to persist background tool approval request', serializeError(error))
    return false
  }
}

export function closeApprovalCard(decision: ApprovalDecision): void {
  const card = read().find(({ approvalId }) => approvalId === decision.approvalId)
  if (!card) return
  change((cards) => cards.filter((other) => other !== card))
  agentSessionMessageService.applyToolApprovalDecision(card.sessionId, card.messageId, decision)
}

/** At start: those who asked are gone. */
export function closeStaleApprovalCards(): void {
  const reason = 'The agent was stopped before you answered'
  for (const { approvalId } of read()) closeApprovalCard({ approvalId, approved: false, reason })
}

const read = (): ApprovalCard[] => application.get('CacheService').getPersist('agents.open_approvals')

const change = (edit: (cards: ApprovalCard[]) => ApprovalCard[]): void =>
  application.get('CacheService').setPersist('agents.open_approvals', edit(read()))

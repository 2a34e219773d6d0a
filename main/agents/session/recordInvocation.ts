import { createAiUsageCaptureContext } from '@shared/data/usage'

import { aiUsageRecordService } from '../../data/usage/AiUsageRecordService'
import type { CommittedInvocation } from '../claudeCode/InvocationUsage'
import type { UsageCapture } from '../claudeCode/modelRoute'
import { sourceOf } from './describeAgent'
import type { TurnContent } from './Turn'

/** A request that the program has made itself, with the prices of the day on which it was started. */
export function recordInvocation(
  { requestId, model: reported, messageAssociation, usage, metrics }: CommittedInvocation,
  { provider, credentialReceipt, models }: Extract<UsageCapture, { owner: 'agent-sdk' }>,
  content: TurnContent | undefined,
): void {
  const names = [
    reported,
    reported.replace(/\[\w+\]$/, ''),
    reported.replace(/(?:\[\w+\])?$/, '').replace(/-\d{8}$/, ''),
  ]
  const model = models.find(({ aliases }) => names.some((name) => aliases.includes(name)))
  const isOfAnswer = content && messageAssociation === 'current-turn'
  aiUsageRecordService.recordInvocation({
    requestId: `claude-agent:${requestId}`,
    context: createAiUsageCaptureContext({
      providerId: provider.id,
      providerName: provider.name,
      modelId: model?.modelId ?? reported,
      modelName: model?.modelName,
      pricingSnapshot: model?.pricingSnapshot ?? null,
      credentialReceipt,
      source: content ? sourceOf(content) : null,
      messageRef: isOfAnswer ? { kind: 'agent-session', id: content.assistantMessageId } : null,
    }),
    modality: 'language',
    usage,
    metrics,
    completedAt: Date.now(),
  })
}

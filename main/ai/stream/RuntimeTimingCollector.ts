import { mergeMessageRuntimeTiming, type RuntimeSpan, type RuntimeTiming } from '@shared/data/message'

import type { ChatRequest } from '../requests/AiRequest'

/** When an answer began and ended, and the stretches of it in which a tool worked or waited for consent. */
export class MessageRuntimeTimingCollector {
  private readonly startedAt = Date.now()
  private completedAt: number | undefined
  private readonly spans = new Map<string, RuntimeSpan>()

  /** `seed` is the timing of the message so far, when the answer goes on with one. */
  constructor(private readonly seed?: RuntimeTiming) {}

  /** Hears of the tools that the model calls. */
  readonly sink: NonNullable<ChatRequest['runtimeTimingSink']> = {
    onToolExecutionStart: ({ callId, toolName }) =>
      this.open({ id: `tool:${callId}`, kind: 'tool-execution', toolCallId: callId, toolName }),
    onToolExecutionEnd: ({ callId }) => this.close((span) => span.id === `tool:${callId}`),
  }

  startApproval(approvalId: string, toolCallId: string, toolName?: string): void {
    const id = `approval:${approvalId}`
    this.open({ id, kind: 'approval-wait', approvalId, toolCallId, ...(toolName && { toolName }) })
  }

  finishApproval({ toolCallId }: { toolCallId: string }): void {
    this.close((span) => span.kind === 'approval-wait' && span['toolCallId'] === toolCallId)
  }

  addCompletedSpan(span: RuntimeSpan): void {
    this.spans.set(span.id, span)
  }

  closeOpenToolSpans(): void {
    this.close((span) => span.kind === 'tool-execution')
  }

  closeOpenSpans(): void {
    this.close(() => true)
  }

  complete(): void {
    this.completedAt = Date.now()
  }

  snapshot(): RuntimeTiming {
    const { startedAt, completedAt } = this
    const spans = [...this.spans.values()]
    const own = { startedAt, ...(completedAt !== undefined && { completedAt }), spans }
    return mergeMessageRuntimeTiming(this.seed, own)!
  }

  private open(span: Omit<RuntimeSpan, 'startedAt'> & { id: string; kind: string }): void {
    this.spans.set(span.id, { ...span, startedAt: Date.now() })
  }

  private close(isMeant: (span: RuntimeSpan) => boolean): void {
    const completedAt = Date.now()
    for (const [id, span] of this.spans) {
      if (span.completedAt === undefined && isMeant(span)) this.spans.set(id, { ...span, completedAt })
    }
  }
}

import { type AgentSession, buildAgentSessionTopicId } from '@shared/data/agent'

import { TracePane } from '@renderer/components/trace/TracePane'

export function TracePanel({ session: { id, traceId } }: { session: AgentSession }) {
  return <TracePane topicId={buildAgentSessionTopicId(id)} traceId={traceId} />
}

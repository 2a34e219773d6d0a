import type { AgentSessionMessage } from '@shared/data/agent'

export const toSdkContent = ({ data }: Pick<AgentSessionMessage, 'data'>): string =>
  data.parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n')

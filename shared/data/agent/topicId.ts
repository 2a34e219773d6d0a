const PREFIX = 'agent-session:'

/** Agent sessions are streamed and traced like topics, under topic ids of this form. */
export const buildAgentSessionTopicId = (sessionId: string): string => PREFIX + sessionId

export const isAgentSessionTopic = (topicId: string): boolean => topicId.startsWith(PREFIX)

export const extractAgentSessionId = (topicId: string): string | undefined =>
  isAgentSessionTopic(topicId) ? topicId.slice(PREFIX.length) : undefined

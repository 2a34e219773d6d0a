const PREFIX = 'agent-session:'

/** The sessions of agents stream and trace like topics, under ids of this form. */
export const buildAgentSessionTopicId = (sessionId: string): string => PREFIX + sessionId

export const isAgentSessionTopic = (topicId: string): boolean => topicId.startsWith(PREFIX)

export const extractAgentSessionId = (topicId: string): string | undefined =>
  isAgentSessionTopic(topicId) ? topicId.slice(PREFIX.length) : undefined

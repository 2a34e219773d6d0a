/** Every key, token and password of an old profile holds this word, so that one search tells where they got to. */
export const SECRET = 'OLD-SECRET'

/** What several of its stores speak of. */
export const OLD = {
  assistant: '0b6f1a52-6d0e-4d0b-9c56-0a4b7a1c0001',
  topic: '0b6f1a52-6d0e-4d0b-9c56-0a4b7a1c0002',
  /** No UUID. */
  oddTopic: 'default',
  mcpServer: 'mcp-files-1',
  knowledgeBase: 'base_travel-2024',
  pdf: '0b6f1a52-6d0e-4d0b-9c56-0a4b7a1c0003',
  picture: '0b6f1a52-6d0e-4d0b-9c56-0a4b7a1c0004',
  painted: '0b6f1a52-6d0e-4d0b-9c56-0a4b7a1c0005',
  note: '0b6f1a52-6d0e-4d0b-9c56-0a4b7a1c0006',
  agent: 'agent_1735689600000_k3j9x2m1q',
  session: 'session_1735689600000_p8s7d6f5g',
  resumeToken: '0b6f1a52-6d0e-4d0b-9c56-0a4b7a1c0007',
} as const

export const OLD_TIME = Date.UTC(2025, 5, 1, 12)
export const timeText = (minutes = 0): string => new Date(OLD_TIME + minutes * 60_000).toISOString()

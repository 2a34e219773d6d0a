import type { Agent, AgentSession } from '@shared/data/agent'

/** Whom the settings of a run are made for, as they were when it began. */
export interface SessionContext {
  session: AgentSession
  agent: Agent
  /** The agent's own folder, beside its workspace: persona, what it knows of its user, its memory. */
  dataPath: string
  /** The knowledge bases that the turn may search. */
  knowledgeBaseIds: string[]
}

/** Who sits before a session now; asked at every decision. */
export interface InteractionState {
  /** "headless": a channel or a task began the turn. */
  currentTurn: 'none' | 'interactive' | 'headless'
  /** How a question can reach somebody: within the answer that is coming, as a message of its own, or not at all. */
  userResponse: 'unavailable' | 'stream' | 'message'
}

/** A question about the call of a tool, as it is shown. */
export interface ToolApprovalRequest {
  approvalId: string
  toolCallId: string
  toolName: string
  input: Record<string, unknown>
  presentation: 'stream' | 'message'
  /** What the person should know before they answer. */
  explanation?: string
}

export {
  AGENT_SESSION_FLOW_PARTS_CACHE_KEY,
  reservedUIMessageToAgentSessionMessage,
  toAgentSessionUIMessage,
} from './sessionMessages'
export { useActiveSession, useAgentSessionAutoRenameSync } from './useActiveSession'
export { useAgent, useAgentMutations, useAgents } from './useAgents'
export { useSessionMutations } from './useSessionMutations'
export { useAgentSessionParts } from './useAgentSessionParts'
export { useAgentSessionStreamStatuses } from './useAgentSessionStreamStatuses'

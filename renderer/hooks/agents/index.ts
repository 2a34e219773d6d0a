export {
  AGENT_SESSION_FLOW_PARTS_CACHE_KEY,
  reservedUIMessageToAgentSessionMessage,
  toAgentSessionUIMessage,
} from './sessionMessages'
export { useAgentMutations, useAgents } from './useAgents'
export { useAgentSessionParts } from './useAgentSessionParts'
export {
  type AgentSessionStreamState,
  areAgentSessionStreamStatusesEqual,
  useAgentSessionStreamStatuses,
} from './useAgentSessionStreamStatuses'

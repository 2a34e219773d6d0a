export { useAssistant } from './useAssistant'
export { useAssistantApiById, useAssistantMutations, useAssistants, useAssistantsApi } from './useAssistants'

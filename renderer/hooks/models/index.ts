export { isAgentModel, isChatModel } from './isChatModel'
export { useDefaultModel } from './useDefaultModel'
export { useModelMutations } from './useModelMutations'
export { useModelById, useModels } from './useModels'

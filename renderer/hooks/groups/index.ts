export { useGroupMutations, useGroups } from './useGroups'

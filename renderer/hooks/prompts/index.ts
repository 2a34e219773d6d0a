export { usePromptMutations, usePrompts } from './usePrompts'

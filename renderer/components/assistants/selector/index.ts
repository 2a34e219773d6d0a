export { AgentSelector } from './AgentSelector'
export { AssistantSelector, type EntitySelectorProps } from './AssistantSelector'
export { pinnedFirst } from './rows'

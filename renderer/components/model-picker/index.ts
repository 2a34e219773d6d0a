export { getDetailCardSide, ModelSelectorDetailCard } from './ModelDetailCard'
export { sortProvidersByPriority } from './modelItems'
export { ModelSelector, type ModelSelectorProps } from './ModelSelector'
export { ModelSelectorRow } from './ModelSelectorRow'
export { ModelSelectorTriggerButton } from './ModelSelectorTriggerButton'
export {
  getModelDisplayTags,
  MODEL_DISPLAY_TAGS,
  type ModelDisplayTag,
  modelMatchesDisplayTag,
  ModelTag,
} from './modelTags'
export { getMalformedSelectionWarning, normalizeSelectedIdsFromValue } from './selection'
export { type SelectorBottomAction, SelectorPanel, SelectorShell } from './SelectorShell'
export { useModelListKeyboardNav } from './useModelListKeyboardNav'
export { useModelTagFilter } from './useModelTagFilter'

export { ModelSelectorRow } from './ModelSelectorRow'
export {
  getModelDisplayTags,
  MODEL_DISPLAY_TAGS,
  type ModelDisplayTag,
  modelMatchesDisplayTag,
  ModelTag,
  type ModelTagProps,
} from './modelTags'
export { type SelectorBottomAction, SelectorShell } from './SelectorShell'

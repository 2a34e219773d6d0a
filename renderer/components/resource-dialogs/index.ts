export { AssistantCreateWizard } from './AssistantCreateWizard'
export { openResourceEditDialog, type ResourceEditTarget } from './editTarget'
export { PromptEditDialog } from './PromptEditDialog'
export { ResourceEditDialogEventHost } from './ResourceEditDialogEventHost'

export { CopyButton } from './CopyButton'
export { extractSelectedText } from './extractSelectedText'
export { SelectionContextMenu } from './SelectionContextMenu'
export { copySelection } from './selectionHtml'

export { RichEditor, type RichEditorHandle } from './RichEditor'

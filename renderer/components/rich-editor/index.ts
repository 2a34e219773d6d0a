export { RichEditor, type RichEditorHandle, type RichEditorProps } from './RichEditor'

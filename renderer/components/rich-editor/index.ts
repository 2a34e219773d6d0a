export { measureBlocks } from './blocks/measureBlocks'
export { RichEditor, type RichEditorHandle } from './RichEditor'
export { useSearchKey } from './search/useSearchKey'

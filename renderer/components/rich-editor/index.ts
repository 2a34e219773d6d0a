export { measureBlocks } from './blocks/measureBlocks'
export { RichEditor, type RichEditorHandle } from './RichEditor'
export { drawAllDiagrams } from './code/drawAllDiagrams'
export { useSearchKey } from './search/useSearchKey'

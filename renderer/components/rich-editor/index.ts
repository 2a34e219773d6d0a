export { measureBlocks } from './blocks/measureBlocks'
export { RichEditor, type RichEditorHandle } from './RichEditor'
export { drawAllDiagrams } from './code/drawAllDiagrams'

/** The parts of CodeMirror that the hooks need, in a module of their own because it is loaded on first use. */
export { EditorView, keymap } from '@codemirror/view'
export { readText } from './lineEnds'

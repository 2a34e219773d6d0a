/** The editor framework as the hooks need it; a module of its own, because it is loaded on first use. */
export { EditorView, keymap } from '@codemirror/view'
export { readText } from './lineEnds'

/** Finding words in what messages show. */
export { EditorPlacement } from './EditorPlacement'
export { scrollElementIntoView } from './scrollElementIntoView'
export * from './textMatches'

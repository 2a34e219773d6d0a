/** Finding words in what messages show. */
export * from './textMatches'
export { revealInNestedAreas } from './revealInNestedAreas'

/** Finding words in what messages show. */
export * from './textMatches'

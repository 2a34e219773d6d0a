const PROSE = new Set(['markdown', 'md', 'text', 'txt', 'plaintext', 'plain'])

/** Each line of a text goes the way of its first letter. Code runs from the left, whatever its words say. */
export const isProse = (language: string): boolean => PROSE.has(language.toLowerCase())

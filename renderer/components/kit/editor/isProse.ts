const PROSE = new Set(['markdown', 'md', 'text', 'txt', 'plaintext', 'plain'])

/** Whether a language is prose. Its lines take their direction from their first letter; code runs left to right. */
export const isProse = (language: string): boolean => PROSE.has(language.toLowerCase())

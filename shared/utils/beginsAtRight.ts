/**
 * Letters of right-to-left scripts (Arabic, Hebrew and related ones), for a character class of a regular expression.
 */
export const LETTERS_FROM_RIGHT = '\\u0590-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufefc'

const PATTERN = new RegExp(`^\\P{L}*[${LETTERS_FROM_RIGHT}]`, 'u')

/** Whether a text is written from right to left. As in browsers, its first letter decides. */
export const beginsAtRight = (text: string): boolean => PATTERN.test(text)

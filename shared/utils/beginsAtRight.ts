/** Letters of Arabic, Hebrew and their relatives, for a class of a regular expression. */
export const LETTERS_FROM_RIGHT = '\\u0590-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufefc'

const PATTERN = new RegExp(`^\\P{L}*[${LETTERS_FROM_RIGHT}]`, 'u')

/** Its first letter tells the direction of a text, as in pages. */
export const beginsAtRight = (text: string): boolean => PATTERN.test(text)

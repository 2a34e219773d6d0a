/** Citations in answers, which name sources by their id. They are removed wherever they can't be shown as numbers. */
const SOURCE_MARKS = /[ \t]*\[cite:[\w,; :-]+\]/g

export const withoutSourceMarks = (text: string): string => text.replaceAll(SOURCE_MARKS, '')

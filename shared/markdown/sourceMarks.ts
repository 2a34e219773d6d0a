/** How answers name their sources. Wherever these can't be shown as numbers, nobody could read the ids. */
const SOURCE_MARKS = /[ \t]*\[cite:[\w,; :-]+\]/g

export const withoutSourceMarks = (text: string): string => text.replaceAll(SOURCE_MARKS, '')

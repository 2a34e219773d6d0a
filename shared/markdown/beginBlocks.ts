import { replaceOutsideCode } from './ranges.ts'

/** Where a list goes on right below a line of text: "And for dessert:\n4. Cake". By the letter only one that begins with 1 may. */
const LATE_LIST =
  /\n(?=\d{1,2}[.)][ \t])(?!0?1[.)])(?<=(?:^|\n[ \t]*\n)(?!\s|[-+*]\s|[>|#]|\d+[.)])[^\n]+\n)/g

/** A rule right below a text, and not the line below a title: "Enjoy!\n---". By the letter the text would be a heading. */
const LATE_RULE =
  /\n(?=[ \t]*-{3,}[ \t]*(?:\n|$))(?<=(?:[.,:;!?…。！？)"”*][ \t]*|(?:^|\n)[ \t]*[^\s#|>][^\n]*\n[^\n]+)\n)/g

/** What comes next has its title right below a list: "- Salt\nSteps:\n1. Boil". By the letter it would belong to the salt. */
const LATE_TITLE =
  /\n(?=(?:\*\*)?[^\s\d*+>|#-][^\n]*[:：](?:\*\*)?[ \t]*\n)(?<=(?:^|\n)[ \t]*(?:[-+*]|\d{1,2}[.)])[ \t][^\n]*\n)/g

/**
 * Text right below the title of what folds, or in a frame that centres it: "<summary>Solution</summary>\nIt is **42**". By the
 * letter it would be HTML, with its asterisks and dollars.
 */
const LATE_TEXT =
  /(?<=^[ \t]*(?:<(?:details|summary)\b[^\n]*)?<\/summary>|^[ \t]*<(?:details|center|div(?: align=[^<>\n]*)?)>)[ \t]*(?:\n(?=[ \t]{0,3}[^\s<])|(?=[^\s<]))/gim

/** Puts an empty line before what models begin right below a text, where it would go on with that by the letter. */
export const beginBlocks = (text: string): string =>
  replaceOutsideCode(text, [LATE_LIST, LATE_RULE, LATE_TITLE, LATE_TEXT], () => '\n\n')

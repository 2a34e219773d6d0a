import { quote } from './shellWords'

/** One program with its words, as a shell would start it. */
export interface PlainCommand {
  program: string
  words: string[]
  /** Files that the shell itself reads or writes for it. */
  inputs: string[]
  outputs: string[]
  /** What stands behind it: nothing at the end of the line. */
  next: string
}

/** Without quotes only the letters that every shell, on every system, takes for letters. */
const PART = /'[^']*'|"(?:[^"\\$`]|\\[^$`])*"|\\[!-/:-@[-`{-~]|(?!['"\\$`;|&()<>{}])[!-~]/
const BLANK = /[ \t]+(?:\\\n[ \t]*)*/
/** "2>&1", and what is thrown away. */
const QUIET = /\d?>(?:&\d|>?[ \t]*\/dev\/null)(?=[\s;|]|$)/
const OPERATOR = /&&|\|\||[;|\n]/
const INTO = /<|\d?>>?/
const TOKENS = new RegExp(
  `${BLANK.source}|${QUIET.source}|(?<operator>${OPERATOR.source})|(?:(?<into>${INTO.source})[ \\t]*)?(?<word>(?:${PART.source})+)|(?<other>[^])`,
  'g',
)

/**
 * The commands of a line of which every word is known before it runs, whichever shell the person uses. Nothing where a
 * shell puts in what it finds out only then, such as variables and the output of other commands.
 */
export function readPlainLine(line: string): PlainCommand[] | undefined {
  // Signs that nobody sees mean something else to each program.
  if (/[^\P{C}\t\n]/u.test(line)) return undefined
  const begin = (): Omit<PlainCommand, 'program'> => ({ words: [], inputs: [], outputs: [], next: '' })
  const commands = [begin()]
  for (const { groups } of line.matchAll(TOKENS)) {
    const { operator, into, word, other } = groups!
    // Some shells take "<1-9>" for a pattern.
    if (into === '<' && /^\d*-\d*$/.test(word!)) return undefined
    // These are a home folder, the place of a program, a remark, and for many people the folder above the last.
    if (other !== undefined || (word !== undefined && /^[~=#]|[:=]~|^\.{3,}$/.test(word))) return undefined
    const command = commands.at(-1)!
    if (word !== undefined)
      command[into === undefined ? 'words' : into === '<' ? 'inputs' : 'outputs'].push(toWord(word))
    if (operator !== undefined) {
      command.next = operator
      commands.push(begin())
    }
  }
  return (
    commands
      .filter(({ words, inputs, outputs }) => [words, inputs, outputs].some((list) => list.length > 0))
      // Without a program, files are still made.
      .map(({ words: [program = 'true', ...words], ...rest }) => ({ program, words, ...rest }))
  )
}

const toWord = (written: string): string =>
  written.replace(new RegExp(PART, 'g'), (part) => {
    if (part.startsWith("'")) return quote(part.slice(1, -1))
    if (part.startsWith('"')) return quote(part.slice(1, -1).replace(/\\(?:\n|(["\\]))/g, '$1'))
    return part.startsWith('\\') ? quote(part.slice(1)) : part
  })

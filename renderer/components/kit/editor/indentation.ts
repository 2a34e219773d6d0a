import { indentUnit } from '@codemirror/language'
import type { Extension, Text } from '@codemirror/state'

/** As their own tools write them. Two blanks elsewhere. */
const USUAL: [languages: RegExp, unit: string][] = [
  [/^(?:python|py|java|c|cpp|c\+\+|c#|cs|csharp|rust|rs|php|kotlin|swift|perl|powershell)$/i, '    '],
  [/^(?:go|golang|makefile)$/i, '\t'],
]
/** Enough to tell. */
const LINES_READ = 200

/** What Enter and Tab move a line by: as much as the lines that are there already. */
export function followIndentation(language = ''): Extension {
  const usual = USUAL.find(([languages]) => languages.test(language))?.[1] ?? '  '
  return indentUnit.compute(['doc'], ({ doc }) => findIndentation(doc) ?? usual)
}

/** The smallest step by which a line begins further in than the one before it. */
function findIndentation(doc: Text): string | undefined {
  let before = 0
  let step = Infinity
  for (let number = 1; number <= Math.min(doc.lines, LINES_READ); number += 1) {
    const { text } = doc.line(number)
    if (!text.trim()) continue
    if (text.startsWith('\t')) return '\t'
    const indent = text.search(/[^ ]/)
    if (indent - before > 1) step = Math.min(step, indent - before)
    before = indent
  }
  return step <= 8 ? ' '.repeat(step) : undefined
}

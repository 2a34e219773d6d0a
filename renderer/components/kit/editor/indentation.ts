import { indentUnit } from '@codemirror/language'
import type { Extension, Text } from '@codemirror/state'

/** Usual indentation by language, as its formatters write it. All others have two spaces. */
const USUAL: [languages: RegExp, unit: string][] = [
  [/^(?:python|py|java|c|cpp|c\+\+|c#|cs|csharp|rust|rs|php|kotlin|swift|perl|powershell)$/i, '    '],
  [/^(?:go|golang|makefile)$/i, '\t'],
]
/** Number of lines from which the indentation is detected. */
const LINES_READ = 200

/** Indentation that Enter and Tab use: that of the existing lines, else the usual one of the language. */
export function followIndentation(language = ''): Extension {
  const usual = USUAL.find(([languages]) => languages.test(language))?.[1] ?? '  '
  return indentUnit.compute(['doc'], ({ doc }) => findIndentation(doc) ?? usual)
}

/** Detects the indentation of a text: a tab, or the smallest step by which a line is indented more than the last. */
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

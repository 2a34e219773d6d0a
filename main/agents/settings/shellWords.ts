import type { Dirent } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

/** Commands as a shell reads them, for whoever has to know beforehand what they will touch. */

/** Whether the shell puts names in its place. */
export const isPattern = (word: string): boolean => /[*?[]/.test(word)
/** The same for a shell that has been told to know more of them. */
export const mayBePattern = (word: string): boolean => /[*?[~^#]/.test(word)

const SIGNS = '*?[~^#'
/** What they are in quotes, where they stand for themselves. */
export const quote = (text: string): string =>
  text.replace(/[*?[~^#]/g, (sign) => String.fromCharCode(0xe000 + SIGNS.indexOf(sign)))
/** As it is meant where it is no pattern. */
export const toText = (word: string): string =>
  word.replace(/[\uE000-\uE005]/g, (sign) => SIGNS[sign.charCodeAt(0) - 0xe000]!)

const PARTS =
  /'(?<single>[^']*)'|"(?<double>(?:\\[^]|[^"\\])*)"|\\(?<escaped>[^])|(?<end>[;|&()\n]+)|(?<space>(?:[^\S\n]|[<>])+)|(?<plain>[^'"\\;|&()\s<>]+|[^])/g

/** Each command of a line as its words, without their quotes. */
export function readCommands(shell: string, line: string): string[][] {
  // PowerShell leaves patterns to its commands, which take them in quotes, too.
  const text =
    shell === 'PowerShell'
      ? line.replaceAll('\\', '/').replace(/['"`]/g, '')
      : line.replace(/(\\[^\r\n])|\\\r?\n/g, '$1')
  const commands: string[][] = []
  let words: string[] = []
  let isInWord = false
  for (const { groups } of text.matchAll(PARTS)) {
    const { single, double, escaped, end, space, plain } = groups!
    if (end !== undefined) {
      commands.push(words)
      words = []
    }
    if (end !== undefined || space !== undefined) {
      isInWord = false
      continue
    }
    const part = plain ?? quote(single ?? escaped ?? double!.replace(/\\([\\"$`])/g, '$1'))
    if (isInWord) words.push(words.pop()! + part)
    else words.push(part)
    isInWord = true
  }
  return [...commands, words].filter(({ length }) => length > 0)
}

/** They run what follows them, after their options, numbers, variables and signs for names. */
const STARTING =
  /^(?:command|builtin|exec|env|nice|noglob|nohup|stdbuf|time|timeout|xargs|\{\}|-.*|\d.*|\w+=.*)$/

export const startsAnother = (program: string): boolean => STARTING.test(program)

/** Which program a command runs in the end, as far as its words show that. */
export const programOf = (words: readonly string[]): string =>
  words.find((word) => !STARTING.test(word)) ?? ''

/** Whether the shell may put this name in the place of a pattern. Hidden files count, too. */
export function mayStandFor(segment: string, name: string): boolean {
  if (/[[#]/.test(segment)) return true
  // What is behind these two is left out of all that the rest stands for.
  const written = segment.replace(/[~^].*$/s, '*').split(/[*?]/)
  // How many signs other letters have depends on the shell's language and on the system.
  const parts = written.flatMap((part) =>
    toText(part)
      .toLowerCase()
      .split(/[^\0-\x7f]+/),
  )
  const [first = '', ...others] = parts
  const text = name.toLowerCase()
  const last = others.pop()
  if (last === undefined) return text === first
  if (!text.startsWith(first)) return false
  // A regular expression would try all ways, which can take it for ever.
  let end = first.length
  for (const part of others) {
    const found = text.indexOf(part, end)
    if (found === -1) return false
    end = found + part.length
  }
  return text.length - last.length >= end && text.endsWith(last)
}

/** What lies in a folder for which a pattern stands. */
export async function listMatching(folder: string, segment: string): Promise<Dirent[]> {
  const entries = await fs.readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries.filter(({ name }) => mayStandFor(segment, name))
}

export const toPath = ({ parentPath, name }: Dirent): string => path.join(parentPath, name)

/** A piece of a line, and the class that gives it its colour. */
export interface ColouredText {
  text: string
  className?: string
}

const COLOURS = {
  command: 'text-primary',
  string: 'text-success',
  variable: 'text-info',
  flag: 'text-info',
  path: 'text-foreground',
  quiet: 'text-foreground-tertiary',
  warning: 'text-warning',
  error: 'text-destructive',
} as const

/** In this order: what the first kind takes is no longer there for the next. */
const TOKEN =
  /(?<blank>\s+)|(?<string>"(?:\\.|[^"\\])*"?|(?<!\w)'[^']*')|(?<variable>\$\{[^}]*\}?|\$\w+)|(?<quiet>(?<=^|\s)#.*|&&|\|\||[|&;<>]+)|(?<flag>(?<=^|\s)--?[A-Za-z][\w-]*)|(?<path>[\w.~:-]*[/\\][^\s|&;<>"']*)|(?<word>[^\s|&;<>"'$]+|.)/gsu

const ERROR_LINE =
  /^(?:error|fatal|fail(?:ed|ure)?|panic|traceback)\b|\berror:|: command not found|: permission denied|: no such file/i
const WARNING_LINE = /^warn(?:ing)?\b|\bwarning:/i

/** One line of a terminal; `isCommand` for what is typed there, not for what comes out. */
export function colorizeLine(line: string, isCommand: boolean): ColouredText[] {
  const start = line.trimStart()
  if (start.startsWith('#')) return [{ text: line, className: COLOURS.quiet }]
  if (!isCommand && ERROR_LINE.test(start)) return [{ text: line, className: COLOURS.error }]
  if (!isCommand && WARNING_LINE.test(start)) return [{ text: line, className: COLOURS.warning }]

  let expectsCommand = isCommand
  return Array.from(line.matchAll(TOKEN), ({ 0: text, groups = {} }) => {
    const kind = Object.keys(groups).find((name) => groups[name] !== undefined)!
    if (kind === 'blank') return { text }
    const isCalled = expectsCommand && (kind === 'word' || kind === 'path')
    expectsCommand = kind === 'quiet' && isCommand
    return { text, className: isCalled ? COLOURS.command : COLOURS[kind as keyof typeof COLOURS] }
  })
}

/** A text as a terminal shows it: progress bars go back to the beginning of their line, and write over what stood there. */
export function overwriteLines(text: string): string {
  if (!text.includes('\r')) return text
  return text
    .split('\n')
    .map((line) => line.replace(/\r+$/, '').split('\r').at(-1))
    .join('\n')
}

// ---- colours that programs write themselves ---------------------------------------------------------------

const ANSI_COLOURS: Readonly<Record<number, string>> = {
  31: COLOURS.error,
  32: COLOURS.string,
  33: COLOURS.warning,
  34: COLOURS.flag,
  35: COLOURS.command,
  36: COLOURS.variable,
  90: COLOURS.quiet,
}

/** "ESC [ 31 m" sets a colour; the other sequences move a cursor that isn't there, or name a window. */
// oxlint-disable-next-line no-control-regex -- that is how they begin
const ESCAPE = /\u001B(?:\[([\d;:]*)([@-~])|\][^\u0007\u001B]*(?:\u0007|\u001B\\)?|.?)/g

export const hasEscapes = (text: string): boolean => text.includes('\u001B')

/** A text with the colours that its program gave it. */
export function readEscapes(text: string): ColouredText[] {
  const pieces: ColouredText[] = []
  let className: string | undefined
  let end = 0
  const add = (upTo: number) => {
    if (upTo > end) pieces.push({ text: text.slice(end, upTo), className })
  }
  for (const { index, 0: sequence, 1: codes = '', 2: final } of text.matchAll(ESCAPE)) {
    add(index)
    end = index + sequence.length
    if (final !== 'm') continue
    for (const code of codes.split(/[;:]/).map(Number)) {
      if (code === 0 || code === 39) className = undefined
      // The bright colours are the same ones here.
      else className = ANSI_COLOURS[code] ?? ANSI_COLOURS[code - 60] ?? className
    }
  }
  add(text.length)
  return pieces
}

import { windowsProgram } from '@runtime/desktop/windowsProgram'

/** What starts the command interpreter with this line, which it must get as it stands. */
export const interpret = (line: string): [program: string, args: string[]] => [
  windowsProgram('cmd.exe'),
  ['/e:ON', '/v:OFF', '/d', '/s', '/c', `"${line}"`],
]

/**
 * A command of such a line. The interpreter may look at it twice, once before a script runs and once where the
 * script passes its arguments on; between quotes only "%" and the quote itself mean anything to it.
 */
export function toCommand(program: string, args: readonly string[]): string {
  if ([program, ...args].some((text) => /[\r\n\0]/.test(text))) {
    throw new Error('A Windows script takes no argument of several lines')
  }
  const command = [program, ...args].map(quote).join(' ')
  if (command.length > LONGEST_LINE) throw new Error('A Windows script takes no arguments of this length')
  return command
}

/** What is longer is not run, and the reason comes in the language of the system. */
const LONGEST_LINE = 8000

function quote(argument: string): string {
  const quoted = argument
    // Backslashes count as such except before a quote, also the closing one.
    .replace(/(\\*)("|$)/g, (_, backslashes: string, end: string) => backslashes.repeat(2) + end.repeat(2))
    // Names an empty part of a variable that always exists, so that no name of a real one can form.
    .replaceAll('%', '%%cd:~,%')
  return `"${quoted}"`
}

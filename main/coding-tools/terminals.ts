import { TerminalApp } from '@shared/data/preference'

import { isMac, isWin } from '../core/platform'
import { interpret, toCommand } from '../services/environment/commandInterpreter'

export interface Terminal {
  id: TerminalApp
  name: string
  /** How macOS knows it. */
  bundleId?: string
  /** The programs of which one must be there, where the system can't be asked otherwise. */
  programs: readonly string[]
  /** It has no window of its own but that of a console. */
  needsConsole?: boolean
  /** What opens a window in which `command` runs. */
  open: (command: Command, program: string) => Command
}

export type Command = readonly [program: string, ...args: string[]]

/** `before` stands before the command. Terminals without an id of their own can't be asked for by name. */
const onLinux = (
  program: string,
  before: readonly string[] = ['-e'],
  id: TerminalApp = TerminalApp.SYSTEM_DEFAULT,
): Terminal => ({
  id,
  name: program,
  programs: [program],
  open: (command, found) => [found, ...before, ...command],
})

/** In the order in which they are tried; the first is the one that the person or the system has chosen. */
const LINUX_TERMINALS: readonly Terminal[] = [
  onLinux('x-terminal-emulator'),
  onLinux('gnome-terminal', ['--']),
  onLinux('konsole'),
  onLinux('xfce4-terminal', ['-x']),
  onLinux('mate-terminal', ['-x']),
  onLinux('kitty', [], TerminalApp.KITTY),
  onLinux('alacritty', ['-e'], TerminalApp.ALACRITTY),
  onLinux('wezterm', ['start', '--'], TerminalApp.WEZTERM),
  onLinux('ghostty', ['-e'], TerminalApp.GHOSTTY),
  onLinux('foot', []),
  onLinux('xterm'),
]

/** Without `before`, a terminal that runs a file which is handed to it. */
const onMac = (id: TerminalApp, bundleId: string, before?: readonly string[]): Terminal => ({
  id,
  name: id,
  bundleId,
  programs: [],
  open: (command) =>
    before
      ? ['/usr/bin/open', '-n', '-b', bundleId, '--args', ...before, ...command]
      : ['/usr/bin/open', '-b', bundleId, command.at(-1)!],
})

export const MACOS_TERMINALS: readonly Terminal[] = [
  onMac(TerminalApp.SYSTEM_DEFAULT, 'com.apple.Terminal'),
  onMac(TerminalApp.ITERM2, 'com.googlecode.iterm2'),
  onMac(TerminalApp.KITTY, 'net.kovidgoyal.kitty', []),
  onMac(TerminalApp.ALACRITTY, 'org.alacritty', ['-e']),
  onMac(TerminalApp.WEZTERM, 'com.github.wez.wezterm', ['start', '--']),
  onMac(TerminalApp.GHOSTTY, 'com.mitchellh.ghostty', ['-e']),
  onMac(TerminalApp.TABBY, 'org.tabby', ['run']),
]

const onWindows = (
  id: TerminalApp,
  name: string,
  programs: readonly string[],
  ...before: string[]
): Terminal => ({ id, name, programs, open: (command, found) => [found, ...before, ...command] })

const toWslPath = (file: string): string =>
  file.replace(/^(\w):/, (_, drive: string) => `/mnt/${drive.toLowerCase()}`).replaceAll('\\', '/')

export const WINDOWS_TERMINALS: readonly Terminal[] = [
  { ...onWindows(TerminalApp.CMD, 'Command Prompt', ['cmd'], '/d', '/c'), needsConsole: true },
  // It interprets the script anyway.
  {
    ...onWindows(TerminalApp.POWERSHELL, 'PowerShell', ['powershell']),
    needsConsole: true,
    open: (command) => command,
  },
  onWindows(TerminalApp.WINDOWS_TERMINAL, 'Windows Terminal', ['wt'], 'new-tab', '--'),
  {
    ...onWindows(TerminalApp.WSL, 'WSL', ['wsl']),
    needsConsole: true,
    open: ([interpreter, ...args], found) => [found, '--exec', toWslPath(interpreter), ...args],
  },
  onWindows(TerminalApp.ALACRITTY, 'Alacritty', ['alacritty'], '-e'),
  onWindows(TerminalApp.WEZTERM, 'WezTerm', ['wezterm'], 'start', '--'),
]

/**
 * Windows gives a program that is started apart from us no console, or an empty one that shows nothing: only "start"
 * opens one in which it can be talked to. Not every program understands options between quotes.
 */
export function inNewConsole(command: Command): Command {
  const words = command.map((word) => (/^[\w./\\:-]+$/.test(word) ? word : toCommand(word, [])))
  const [program, args] = interpret(`start "" ${words.join(' ')}`)
  return [program, ...args]
}

export const systemTerminals = (): readonly Terminal[] =>
  isWin ? WINDOWS_TERMINALS : isMac ? MACOS_TERMINALS : LINUX_TERMINALS

/** The requested one, else the usual one of the system, else any. */
export function chooseTerminal(
  available: readonly Terminal[],
  requested: TerminalApp | undefined,
): Terminal | undefined {
  const usual = isWin ? TerminalApp.CMD : TerminalApp.SYSTEM_DEFAULT
  const find = (id: TerminalApp | undefined) => available.find((terminal) => terminal.id === id)
  return find(requested) ?? find(usual) ?? available[0]
}

import { z } from 'zod'

import type { CliConfigTarget } from '../data/codingTool'
import { CodeCli, TerminalApp } from '../data/preference'
import { defineRoute, nothing } from './define'

const cliTool = z.enum(CodeCli)

/** A settings file of a coding tool, with its current content. */
export interface CliConfigFile {
  target: CliConfigTarget
  /** Absolute. */
  path: string
  /** Null when there is no such file. */
  content: string | null
  /**
   * Content of the file before the application first changed it, while such changes are in force; null when there was
   * no file. Switching off restores the entries that were replaced.
   */
  original?: string | null
}

const configWrite = z.strictObject({
  cliTool,
  files: z.array(
    z.strictObject({
      target: z.string().min(1),
      /** The whole new content; null: no file. */
      content: z.string().nullable(),
      /** Content on which the change is based, null for no file. If the file has changed since, nothing is written. */
      basedOn: z.string().nullable().optional(),
    }),
  ),
  /**
   * Whether the files contain entries of the application from now on. The first write with `true` saves the previous
   * content, one with `false` discards it. Absent: no change.
   */
  isManaged: z.boolean().optional(),
})
export type CliConfigWrite = z.input<typeof configWrite>

/** "changed": the file was changed meanwhile; read it and apply the change again. */
export type CliConfigWritten = { success: true } | { success: false; message: string; reason?: 'changed' }

export interface TerminalEntry {
  id: TerminalApp
  name: string
}

const launch = z.strictObject({
  cliTool,
  /** Working directory of the tool; an absolute path. */
  directory: z.string().min(1),
  /** Absent or not installed: the default terminal. */
  terminal: z.enum(TerminalApp).optional(),
  /** Environment variables for the tool only. They appear on no command line. */
  env: z.record(z.string(), z.string()).optional(),
})
export type CliLaunch = z.input<typeof launch>
export type CliLaunched = { success: true } | { success: false; message: string }

/** Third-party coding tools: their settings files, and starting them in a terminal. */
export const codingToolRoutes = {
  'code_cli.check_claude_login': defineRoute({ input: nothing, output: z.boolean() }),
  /** Opens a terminal in which the person signs in to Claude Code. */
  'code_cli.sign_in_claude': defineRoute({ input: nothing, output: z.custom<CliLaunched>() }),
  'code_cli.read_config': defineRoute({
    input: z.strictObject({ cliTool }),
    output: z.custom<{ files: CliConfigFile[] }>(),
  }),
  'code_cli.write_config': defineRoute({ input: configWrite, output: z.custom<CliConfigWritten>() }),
  'code_cli.run': defineRoute({ input: launch, output: z.custom<CliLaunched>() }),
  /** Terminals to choose from; empty on Linux, where the desktop has its own default. */
  'code_cli.get_available_terminals': defineRoute({ input: nothing, output: z.custom<TerminalEntry[]>() }),
}

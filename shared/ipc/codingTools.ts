import { z } from 'zod'

import type { CliConfigTarget } from '../data/codingTool'
import { CodeCli, TerminalApp } from '../data/preference'
import { defineRoute, nothing } from './define'

const cliTool = z.enum(CodeCli)

/** What a tool's settings files hold now. */
export interface CliConfigFile {
  target: CliConfigTarget
  /** Absolute. */
  path: string
  /** Null when there is no such file. */
  content: string | null
  /**
   * The file as it was before our first change, while that is in force; null when there was none. Switching off puts
   * back from it what we had displaced.
   */
  original?: string | null
}

const configWrite = z.strictObject({
  cliTool,
  files: z.array(
    z.strictObject({
      target: z.string().min(1),
      /** The whole new text; null: no file. */
      content: z.string().nullable(),
      /** The text from which it was made, null for none. When the file differs by now, nothing is written. */
      basedOn: z.string().nullable().optional(),
    }),
  ),
  /**
   * Whether the files hold entries of ours from now on. The first write with `true` keeps what was there before, one
   * with `false` forgets it. Absent: as it was.
   */
  isManaged: z.boolean().optional(),
})
export type CliConfigWrite = z.input<typeof configWrite>

/** "changed": the tool or the person has written the file meanwhile; read it and build anew. */
export type CliConfigWritten = { success: true } | { success: false; message: string; reason?: 'changed' }

export interface TerminalEntry {
  id: TerminalApp
  name: string
}

const launch = z.strictObject({
  cliTool,
  /** Where the tool works; absolute. */
  directory: z.string().min(1),
  /** Absent or not there: the usual one. */
  terminal: z.enum(TerminalApp).optional(),
  /** Variables for the tool alone. They stand on no command line. */
  env: z.record(z.string(), z.string()).optional(),
})
export type CliLaunch = z.input<typeof launch>
export type CliLaunched = { success: true } | { success: false; message: string }

/** The coding programs of others: their settings files, and their start in a terminal. */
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
  /** Empty on Linux, where the desktop knows its own. */
  'code_cli.get_available_terminals': defineRoute({ input: nothing, output: z.custom<TerminalEntry[]>() }),
}

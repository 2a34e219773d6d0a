import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

import { askProgram } from '@runtime/desktop/askProgram'
import { powerShellProgram } from '@runtime/desktop/windowsProgram'

import type { BinaryAvailability } from '@shared/data/binary'
import { CODE_CLI_TOOL_PRESET_MAP } from '@shared/data/codingTool'
import { CodeCli } from '@shared/data/preference'
import type { CliLaunch, CliLaunched, codingToolRoutes, TerminalEntry } from '@shared/ipc/codingTools'
import type { HandlersOf } from '@shared/ipc/define'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../core/application'
import { t } from '../core/i18n'
import { BaseService, DependsOn, Injectable } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { isLinux, isMac, isWin } from '../core/platform'
import { type Environment, getBinaryExecutionEnv, getBundledGitDir } from '../services/environment/binaries'
import { findCommandInShellEnv } from '../services/environment/executables'
import { dedupePathSegments, searchPathKeys, splitSearchPath } from '../services/environment/searchPath'
import { getRawShellEnv } from '../services/environment/shellEnvironment'
import { checkClaudeLogin } from './claudeLogin'
import { readCliConfigFiles, writeCliConfig } from './configFiles'
import { type Launch, toPowerShellScript, toShellScript } from './launchScript'
import { chooseTerminal, inNewConsole, type Command, systemTerminals, type Terminal } from './terminals'

const logger = loggerService.withContext('CodeCliService')

const TERMINALS_CACHE_DURATION = 300_000
/** A terminal may have to be started first, and PowerShell takes its time. */
const START_TIMEOUT_MS = 15_000

interface AvailableTerminal extends Terminal {
  program: string
}

/** Starts the coding programs of others in the person's terminal. */
@Injectable('CodeCliService')
@DependsOn(['BinaryManager'])
export class CodeCliService extends BaseService {
  private terminals: { available: AvailableTerminal[]; timestamp: number } | undefined

  /**
   * Installs the tool if it is missing, and answers when its terminal is there; what happens in that is between the
   * person and the tool.
   */
  async run(
    { cliTool, directory, terminal, env }: CliLaunch,
    args: readonly string[] = [],
  ): Promise<CliLaunched> {
    const { executable } = CODE_CLI_TOOL_PRESET_MAP[cliTool]
    try {
      if (!(await fs.stat(directory)).isDirectory()) throw new Error(`Not a folder: ${directory}`)
      const availability = await findOrInstall(executable)
      const own = cliTool === CodeCli.OPENCLAW && (await application.get('OpenClawService').prepareTerminal())
      logger.info('Setting environment variables:', { names: Object.keys(env ?? {}) })
      await this.openInTerminal(terminal, {
        program: availability.path,
        args,
        directory,
        env: {
          ...toolEnvironment(await getRawShellEnv()),
          ...(availability.source === 'mise' && getBinaryExecutionEnv()),
          ...own,
          ...env,
        },
        failureText: t('codeCli.ended_with_error', { tool: executable }),
      })
      return { success: true }
    } catch (error) {
      logger.error(`Starting ${executable} failed`, error)
      // An installation has much to say, and all of it stands with the tool.
      return { success: false, message: getErrorMessage(error).split('\n', 1)[0]! }
    }
  }

  private async openInTerminal(requested: CliLaunch['terminal'], launch: Launch): Promise<void> {
    const available = await this.getAvailableTerminals()
    const terminal = chooseTerminal(available, requested) as AvailableTerminal | undefined
    if (!terminal) throw new Error(t('codeCli.no_terminal'))
    if (requested && terminal.id !== requested)
      logger.warn(`Requested terminal ${requested} not available, falling back to system default`)

    const folder = application.getPath('app.temp')
    await fs.mkdir(folder, { recursive: true, mode: 0o700 })
    const file = path.join(folder, `start-${randomUUID()}.${isWin ? 'ps1' : 'command'}`)
    const script = isWin ? toPowerShellScript(file, launch) : toShellScript(file, launch)
    // Terminal, the program, only runs files that may be run.
    await fs.writeFile(file, script, { mode: isMac ? 0o700 : 0o600, flag: 'wx' })
    try {
      await startAndWait(terminal, file)
    } finally {
      await fs.rm(file, { force: true })
    }
  }

  /** What the person can choose from. Linux has a choice of its own, which is followed. */
  async getAvailableTerminalsForPlatform(): Promise<TerminalEntry[]> {
    if (isLinux) return []
    return (await this.getAvailableTerminals()).map(({ id, name }) => ({ id, name }))
  }

  /** When the system doesn't answer, those of the last time. */
  private async getAvailableTerminals(): Promise<AvailableTerminal[]> {
    const timestamp = Date.now()
    if (this.terminals && timestamp - this.terminals.timestamp < TERMINALS_CACHE_DURATION)
      return this.terminals.available
    const probes = await Promise.allSettled(systemTerminals().map(probe))
    const available = probes.flatMap((result) =>
      result.status === 'fulfilled' && result.value ? [result.value] : [],
    )
    if (probes.some(({ status }) => status === 'rejected')) {
      logger.warn('Terminal availability check was incomplete; preserving the previous cache if available')
      return this.terminals?.available ?? available
    }
    this.terminals = { available, timestamp }
    return available
  }

  protected override onAllReady(): void {
    // The dialog that offers them opens with the list ready.
    if (!isLinux) void this.getAvailableTerminals()
  }

  protected override onStop(): void {
    this.terminals = undefined
  }
}

async function findOrInstall(tool: string): Promise<Exclude<BinaryAvailability, { source: 'none' }>> {
  const manager = application.get('BinaryManager')
  const find = async () => (await manager.getToolSnapshot(tool)).availability
  let availability = await find()
  if (availability.source === 'none') {
    await manager.installByName(tool)
    availability = await find()
  }
  if (availability.source === 'none') throw new Error(t('codeCli.not_installed', { tool }))
  return availability
}

/** In the order of the search path, with Git at its end where it ships with us. */
function toolEnvironment(env: Environment): Environment {
  const git = getBundledGitDir()
  const segments = searchPathKeys(env).flatMap((key) => splitSearchPath(env[key]))
  return { PATH: dedupePathSegments([...segments, ...(git ? [git] : [])]).join(path.delimiter) }
}

// ---- terminals ------------------------------------------------------------------------------------------------

const interpreterOf = (file: string): Command =>
  isWin ? [powerShellProgram(), '-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', file] : ['/bin/sh', file]

/** The script removes itself, and so tells that it runs. */
async function startAndWait(
  { open, program: found, needsConsole }: AvailableTerminal,
  file: string,
): Promise<void> {
  const command = open(interpreterOf(file), found)
  const [program, ...args] = needsConsole ? inNewConsole(command) : command
  const env = await getRawShellEnv()
  const child = spawn(program, args, {
    env,
    detached: true,
    stdio: 'ignore',
    windowsHide: false,
    windowsVerbatimArguments: needsConsole,
  })
  child.unref()
  let failure: Error | undefined
  child.once('error', (error) => (failure = error))
  child.once('exit', (code) => {
    // Many hand the work to one that runs already, and end well.
    if (code) failure = new Error(`${path.basename(program)} ended with code ${code}`)
  })
  for (const end = performance.now() + START_TIMEOUT_MS; existsSync(file); await sleep(50)) {
    if (failure) throw failure
    if (performance.now() > end) throw new Error(t('codeCli.terminal_silent'))
  }
}

/** Says nothing of a program that isn't there. */
const LOOK_UP = [
  'on run argv',
  'try',
  'return POSIX path of (path to application id (item 1 of argv))',
  'end try',
  'end run',
].flatMap((line) => ['-e', line])

async function probe(terminal: Terminal): Promise<AvailableTerminal | undefined> {
  const { id, bundleId, programs } = terminal
  if (bundleId) {
    if (id === 'Terminal') return { ...terminal, program: '' }
    const found = await askProgram('/usr/bin/osascript', [...LOOK_UP, bundleId])
    return found.trim() ? { ...terminal, program: '' } : undefined
  }
  const env = await getRawShellEnv()
  for (const name of programs) {
    const program = await findCommandInShellEnv(name, env)
    // Windows has the program of its Linux also without one.
    const isReady = program && (id !== 'WSL' || (await succeeds(program, '--status')))
    if (isReady) return { ...terminal, program }
  }
  return undefined
}

const succeeds = (program: string, ...args: string[]): Promise<boolean> =>
  askProgram(program, args).then(
    () => true,
    () => false, // So it says no.
  )

// ---- routes ---------------------------------------------------------------------------------------------------

const service = () => application.get('CodeCliService')

export const codeCliHandlers: HandlersOf<typeof codingToolRoutes> = {
  'code_cli.check_claude_login': checkClaudeLogin,
  'code_cli.sign_in_claude': () =>
    service().run({ cliTool: CodeCli.CLAUDE_CODE, directory: application.getPath('sys.home') }, [
      'auth',
      'login',
    ]),
  'code_cli.read_config': async ({ cliTool }) => ({ files: await readCliConfigFiles(cliTool) }),
  'code_cli.write_config': writeCliConfig,
  'code_cli.run': (launch) => service().run(launch),
  'code_cli.get_available_terminals': () => service().getAvailableTerminalsForPlatform(),
}

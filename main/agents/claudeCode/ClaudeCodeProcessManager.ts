import type { SpawnOptions } from '@anthropic-ai/claude-agent-sdk'
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'

import { BaseService, Injectable, Phase, ServicePhase } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { isLinux } from '../../core/platform'

const logger = loggerService.withContext('ClaudeCodeProcessManager')

/** Starts the programs of agents, and ends them with the application. */
@Injectable('ClaudeCodeProcessManager')
@ServicePhase(Phase.WhenReady)
export class ClaudeCodeProcessManager extends BaseService {
  private readonly processes = new Set<ChildProcess>()

  get count(): number {
    return this.processes.size
  }

  protected override onStop(): void {
    this.killAll('SIGTERM')
  }

  spawn({ command, args, cwd, env, signal }: SpawnOptions): ChildProcess {
    const [program, ...options] = [...SURVIVES_NOBODY, command, ...args]
    const child = spawn(program!, options, {
      cwd,
      env,
      signal,
      stdio: ['pipe', 'pipe', 'pipe'],
      windowsHide: true,
    })
    this.processes.add(child)
    child.once('exit', () => this.processes.delete(child))
    child.on('error', () => {
      if (child.pid === undefined) this.processes.delete(child)
    })
    return child
  }

  killAll(signal: NodeJS.Signals): void {
    for (const child of this.processes) {
      if (hasExited(child)) this.processes.delete(child)
      else if (!child.kill(signal)) logger.warn('Failed to signal Claude Code subprocess', { signal })
    }
  }
}

export const hasExited = ({ exitCode, signalCode }: ChildProcess): boolean =>
  exitCode !== null || signalCode !== null

/** Left alone the program would finish its turn, with all that it does in the folder: the system ends it with us. */
const SETPRIV = '/usr/bin/setpriv'
const SURVIVES_NOBODY = isLinux && existsSync(SETPRIV) ? [SETPRIV, '--pdeathsig', 'TERM'] : []

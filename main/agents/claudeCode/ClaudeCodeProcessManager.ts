import type { SpawnOptions } from '@anthropic-ai/claude-agent-sdk'
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'

import { serializeError } from '@shared/ai/serializedError'

import { application } from '../../core/application'
import { BaseService, Injectable, Phase, ServicePhase } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { isLinux, isWin } from '../../core/platform'
import { endTree } from '../../services/environment/endTree'
import { findMarkedProcesses, MARK } from './markedProcesses'

const logger = loggerService.withContext('ClaudeCodeProcessManager')

const GRACE_MS = 3_000

/** Starts the programs of agents. With the application ends everything that they have started. */
@Injectable('ClaudeCodeProcessManager')
@ServicePhase(Phase.WhenReady)
export class ClaudeCodeProcessManager extends BaseService {
  private readonly processes = new Set<ChildProcess>()

  /** After a crash some may still be at work. */
  protected override onInit(): void {
    void this.endLeftovers()
  }

  protected override async onStop(): Promise<void> {
    this.killAll('SIGTERM')
    const end = performance.now() + GRACE_MS
    while (this.count > 0 && performance.now() < end) await delay(20)
    this.killAll('SIGKILL')
    await this.endLeftovers()
  }

  get count(): number {
    return this.processes.size
  }

  spawn({ command, args, cwd, env, signal }: SpawnOptions, sessionId: string): ChildProcess {
    const [program, ...options] = [...DIES_WITH_US, command, ...args]
    const child = spawn(program!, options, {
      cwd,
      env: { ...env, [MARK]: markOf(sessionId) },
      signal,
      stdio: ['pipe', 'pipe', 'pipe'],
      windowsHide: true,
    })
    if (isWin) child.kill = () => endWithAll(child)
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

  /** What the programs have left behind, of one session or of all. */
  async endLeftovers(sessionId = ''): Promise<void> {
    try {
      for (const id of await findMarkedProcesses(markOf(sessionId))) {
        logger.info('Ending what an agent has left behind', { pid: id })
        try {
          process.kill(id)
        } catch {
          // It was quicker.
        }
      }
    } catch (error) {
      logger.warn('What agents have left behind can not be found', serializeError(error))
    }
  }
}

/** Each profile has agents of its own. */
const markOf = (sessionId: string): string => `${application.getPath('app.userdata')}#${sessionId}`

const hasExited = ({ exitCode, signalCode }: ChildProcess): boolean =>
  exitCode !== null || signalCode !== null

/** Left alone the program would finish its turn, with all that it does in the folder: the system ends it with us. */
const SETPRIV = '/usr/bin/setpriv'
const DIES_WITH_US = isLinux && existsSync(SETPRIV) ? [SETPRIV, '--pdeathsig', 'TERM'] : []

function endWithAll({ pid }: ChildProcess): boolean {
  if (pid === undefined) return false
  endTree(pid).catch((error: unknown) =>
    logger.debug('Failed to end a program of an agent', serializeError(error)),
  )
  return true
}

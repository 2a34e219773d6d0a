import { type ChildProcess, spawn } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'

import { deserializeMessage, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'

import { loggerService } from '../../core/logger'
import { isWin } from '../../core/platform'
import { endTree } from '../../services/environment/endTree'
import { signalGroup } from '../../services/environment/signalGroup'
import { crossPlatformSpawn } from '../../services/environment/spawn'

const logger = loggerService.withContext('McpRuntimeService')

interface Program {
  file: string
  args: readonly string[]
  env: Record<string, string>
  cwd?: string
  /** What it says besides its messages. A piece may end anywhere. */
  onOutput(stream: 'stdout' | 'stderr', text: string): void
}

/** How long a server may take to end by itself, and then when it is told to. */
const GRACE_MS = 700
const MAX_MESSAGE_LENGTH = 64 * 1024 * 1024
/** Of what it says at once to people. */
const MAX_OUTPUT_LENGTH = 20_000

/**
 * A server that is a program of its own. The SDK's transport ends only the program that was started; `npx` and its like
 * start another one, which would go on.
 */
export class StdioTransport implements Transport {
  onclose?: () => void
  onerror?: (error: Error) => void
  onmessage?: (message: JSONRPCMessage) => void
  private child: ChildProcess | undefined
  private guard: ChildProcess | undefined
  private ending: Promise<void> | undefined
  private readonly silence = Promise.withResolvers<void>()
  /** The beginning of a message whose end has yet to come. */
  private rest = ''

  constructor(private readonly program: Program) {}

  async start(): Promise<void> {
    const { file, args, env, cwd, onOutput } = this.program
    // As the leader of a group it can be ended with all that it has started.
    const child = crossPlatformSpawn(file, args, { env, cwd, detached: !isWin, stdio: 'pipe' })
    this.child = child
    if (!isWin && child.pid) this.guard = guardGroup(child.pid)
    child.stdin!.on('error', (error) => this.onerror?.(error))
    child.stdout!.setEncoding('utf8').on('data', (text: string) => this.read(text))
    child.stderr!.setEncoding('utf8').on('data', (text: string) => onOutput('stderr', text))
    child.on('exit', () => void this.close())
    child.on('close', () => this.silence.resolve())
    await new Promise((resolve, reject) => child.once('spawn', resolve).once('error', reject))
    child.on('error', (error) => this.onerror?.(error))
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const stdin = this.child?.stdin
    if (!stdin?.writable) throw new Error('The server has ended')
    if (!stdin.write(serializeMessage(message))) await new Promise((resolve) => stdin.once('drain', resolve))
  }

  /** Resolves when no process of the server is left. */
  close(): Promise<void> {
    return (this.ending ??= this.end())
  }

  private async end(): Promise<void> {
    const { child } = this
    if (child?.pid) {
      child.stdin!.end()
      await (isWin ? endProgram(child) : endGroup(child.pid))
      // What it said last, such as why it can't work, may still be on its way; a process that it left behind may hold the line.
      await Promise.race([this.silence.promise, sleep(GRACE_MS, undefined, { ref: false })])
    }
    this.guard?.kill('SIGKILL')
    this.onclose?.()
  }

  private read(text: string): void {
    const lines = text.split('\n')
    lines[0] = this.rest + lines[0]
    this.rest = lines.pop()!
    if (this.rest.length > MAX_MESSAGE_LENGTH) {
      this.rest = ''
      this.onerror?.(new Error('The server has sent a message that is too long'))
      void this.close()
    }
    const others: string[] = []
    for (const line of lines) {
      const message = readMessage(line)
      if (message) this.onmessage?.(message)
      else if (line.trim()) others.push(line)
    }
    // Together, since some write without end.
    if (others.length > 0) this.program.onOutput('stdout', others.join('\n').slice(-MAX_OUTPUT_LENGTH))
  }
}

/** Nothing for what some programs say there to their users. Most of it is known without a closer look. */
function readMessage(line: string): JSONRPCMessage | undefined {
  if (!line.includes('"jsonrpc"')) return undefined
  try {
    return deserializeMessage(line)
  } catch {
    return undefined
  }
}

/**
 * Most servers end when nobody speaks with them any more, but not one that hangs. Should we be killed, this ends it: its
 * input is closed by the system.
 */
function guardGroup(leader: number): ChildProcess {
  const script = 'read -r _; kill -TERM "-$0"; sleep 1; kill -KILL "-$0"'
  const guard = spawn('/bin/sh', ['-c', script, String(leader)], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  guard.on('error', (error) => logger.warn('Nobody ends this server if the program is killed', { error }))
  return guard
}

async function endGroup(leader: number): Promise<void> {
  for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
    if (await isGone(leader)) return
    signalGroup(leader, signal)
  }
}

async function isGone(leader: number): Promise<boolean> {
  const end = performance.now() + GRACE_MS
  while (signalGroup(leader, 0)) {
    if (performance.now() > end) return false
    await sleep(20)
  }
  return true
}

/** What has lost its parent can't be found any more, so the tree is ended while it stands. */
async function endProgram(child: ChildProcess): Promise<void> {
  const hasEnded = () => child.exitCode !== null || child.signalCode !== null
  const end = performance.now() + GRACE_MS
  while (!hasEnded() && performance.now() < end) await sleep(20)
  if (hasEnded()) return
  const ended = new Promise((resolve) => child.once('exit', resolve))
  await endTree(child.pid!).catch(() => child.kill())
  await ended
}

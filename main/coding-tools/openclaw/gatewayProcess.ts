import { type ChildProcess } from 'node:child_process'
import { closeSync, openSync } from 'node:fs'
import fs from 'node:fs/promises'
import http from 'node:http'
import { connect } from 'node:net'
import { text } from 'node:stream/consumers'
import { stripVTControlCharacters } from 'node:util'

import { askProgram } from '@runtime/desktop/askProgram'
import { windowsProgram } from '@runtime/desktop/windowsProgram'
import { delay } from '@shared/utils/delay'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { loggerService } from '../../core/logger'
import { isMac, isWin } from '../../core/platform'
import { endTree } from '../../services/environment/endTree'
import { crossPlatformSpawn } from '../../services/environment/spawn'
import { openClawFolder, type OpenClawRuntime } from './program'

const logger = loggerService.withContext('OpenClawService')

/** The program alone takes half a minute on a busy computer. */
const START_TIMEOUT_MS = 120_000
const POLL_MS = 1000
const HEALTH_TIMEOUT_MS = 3000
const PORT_TIMEOUT_MS = 2000
/** How long the gateway may finish what it does. */
const END_TIMEOUT_MS = 10_000
const SHOWN_LINES = 5

// ---- whether it is there ------------------------------------------------------------------------------------------

export const checkPortOpen = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = connect({ host: '127.0.0.1', port, timeout: PORT_TIMEOUT_MS })
    const answer = (isOpen: boolean) => {
      socket.destroy()
      resolve(isOpen)
    }
    socket.on('connect', () => answer(true)).on('timeout', () => answer(false))
    socket.on('error', () => answer(false))
  })

type GatewayHealth = { status: 'healthy' } | { status: 'unhealthy'; error: string }

export async function probeGatewayHealth(port: number): Promise<GatewayHealth> {
  const unhealthy = (error: string) => ({ status: 'unhealthy', error }) as const
  try {
    const response = await get(port, '/healthz')
    const { statusCode = 0, statusMessage, headers } = response
    const body = await text(response)
    if (statusCode < 200 || statusCode > 299) return unhealthy(`HTTP ${statusCode}: ${statusMessage}`)
    const answer = parseJSON(body)
    const mediaType = headers['content-type']?.split(';')[0] || 'unknown content type'
    if (answer === undefined) return unhealthy(`Invalid JSON from /healthz (${mediaType})`)
    if (isRecord(answer) && answer.ok === true && answer.status === 'live') return { status: 'healthy' }
    return unhealthy(`Gateway not live: ${body}`)
  } catch (error) {
    return unhealthy(getErrorMessage(error))
  }
}

/** Never by way of a proxy. */
const get = (port: number, path: string): Promise<http.IncomingMessage> =>
  new Promise((resolve, reject) => {
    const signal = AbortSignal.timeout(HEALTH_TIMEOUT_MS)
    http.get({ host: '127.0.0.1', port, path, signal, agent: false }, resolve).on('error', reject)
  })

// ---- running it ---------------------------------------------------------------------------------------------------

export interface GatewayProcess {
  child: ChildProcess
  /** Why it has ended. */
  readFailure: () => Promise<string | undefined>
}

/** It outlives the application, and what it prints goes into files: a pipe that nobody holds would end it. */
export function runGateway({ path: program, env }: OpenClawRuntime): GatewayProcess {
  logger.info(`Starting gateway: ${program} gateway run --force`)
  const outputs = [OUTPUT, ERRORS].map((name) => openSync(openClawFolder(name), 'w', 0o600))
  try {
    const child = crossPlatformSpawn(program, ['gateway', 'run', '--force'], {
      env: { ...env, OPENCLAW_NO_AUTO_UPDATE: '1' },
      stdio: ['ignore', ...outputs],
      detached: !isWin,
    })
    child.unref()
    let failure: string | undefined
    child.on('error', (error) => (failure = error.message))
    return {
      child,
      readFailure: async () => failure ?? (hasEnded(child) ? describeEnd(child.exitCode) : undefined),
    }
  } finally {
    outputs.forEach(closeSync)
  }
}

const OUTPUT = 'gateway.log'
const ERRORS = 'gateway-errors.log'

export const hasEnded = ({ pid, exitCode, signalCode }: ChildProcess): boolean =>
  pid === undefined || exitCode !== null || signalCode !== null

async function describeEnd(code: number | null): Promise<string> {
  const lines = [...(await readFirstLines(ERRORS)), ...(await readFirstLines(OUTPUT))].slice(0, SHOWN_LINES)
  if (code !== 0) return lines.join('\n') || `gateway exited with code ${code}`
  return lines.length > 0
    ? `gateway exited with code 0 but output: ${lines.join('\n')}`
    : 'gateway process exited with code 0 before becoming healthy'
}

async function readFirstLines(name: string): Promise<string[]> {
  const file = await fs.open(openClawFolder(name))
  try {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(16_384), position: 0 })
    const lines = stripVTControlCharacters(buffer.toString('utf8', 0, bytesRead)).split('\n')
    return lines
      .map((line) => line.trim())
      .filter(Boolean)
      .slice(0, SHOWN_LINES)
  } finally {
    await file.close()
  }
}

/** Answers when the gateway is live. When the time is over it is left running: it may still come. */
export async function waitForGateway(
  gateway: GatewayProcess,
  port: number,
  signal: AbortSignal,
): Promise<void> {
  const startedAt = performance.now()
  for (let polls = 1; ; polls++) {
    await delay(POLL_MS, signal)
    const failure = await gateway.readFailure()
    if (failure !== undefined) throw new Error(failure)
    logger.debug(`Polling gateway health (attempt ${polls})...`)
    const health = await probeGatewayHealth(port)
    if (health.status === 'healthy') {
      logger.info(`Gateway is healthy (verified after ${polls} polls)`)
      return
    }
    if (performance.now() - startedAt < START_TIMEOUT_MS) continue
    const said = [
      ['health', health.error],
      ['stderr', (await readFirstLines(ERRORS)).join('\n')],
      ['stdout', (await readFirstLines(OUTPUT)).join('\n')],
    ].flatMap(([name, words]) => (words ? `\n${name}: ${words}` : []))
    throw new Error(`Gateway failed to start within ${START_TIMEOUT_MS}ms (${polls} polls)${said.join('')}`)
  }
}

// ---- ending it ----------------------------------------------------------------------------------------------------

/** Ends the process that we have started, and the gateway that answers at the port: politely first. */
export async function endGateway(port: number, own?: ChildProcess): Promise<void> {
  const isLive = (await probeGatewayHealth(port)).status === 'healthy'
  const ids = new Set(isLive ? await findListeners(port) : [])
  if (own?.pid && !hasEnded(own)) ids.add(own.pid)
  if (ids.size === 0) logger.debug('No openclaw processes to kill')
  if (isWin) {
    // Only programs with a window can be asked there.
    await Promise.allSettled([...ids].map(endTree)) // One may have ended by itself.
    return
  }
  for (const id of ids) signalProcess(id, 'SIGTERM')
  const giveUpAt = performance.now() + END_TIMEOUT_MS
  const isLeft = () => [...ids].some((id) => signalProcess(id, 0))
  while (isLeft() && performance.now() < giveUpAt) await delay(100)
  for (const id of ids) if (signalProcess(id, 'SIGKILL')) logger.warn(`Killed process ${id} on port ${port}`)
}

/** False when it is gone. */
function signalProcess(id: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(id, signal)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ESRCH') return false
    throw error
  }
}

async function findListeners(port: number): Promise<number[]> {
  const [program, args, pattern] = isWin
    ? ([windowsProgram('netstat.exe'), ['-ano', '-p', 'TCP'], listeningLine(port)] as const)
    : isMac
      ? (['/usr/sbin/lsof', ['-nP', `-iTCP:${port}`, '-sTCP:LISTEN', '-t'], /^(\d+)$/gm] as const)
      : (['ss', ['-ltnpH', `sport = :${port}`], /\bpid=(\d+)/g] as const)
  const listing = await askProgram(program, args)
  const ids = new Set(Array.from(listing.matchAll(pattern), ([, id]) => Number(id)))
  ids.delete(process.pid)
  return [...ids]
}

/** The state of a connection stands there in the language of the system; only listeners have no other side. */
export const listeningLine = (port: number): RegExp =>
  new RegExp(String.raw`^ *TCP +\S+:${port} +\S+:0 +\S+ +(\d+)`, 'gm')

import path from 'node:path'

import { getErrorMessage } from '@shared/utils/errorMessage'
import { hideSecrets } from '@shared/utils/hideSecrets'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import { isWin } from '../../core/platform'
import type { Environment } from '../../services/environment/binaries'
import { endTree } from '../../services/environment/endTree'
import { getRawShellEnv, getShellEnv, refreshShellEnv } from '../../services/environment/shellEnvironment'
import { crossPlatformSpawn } from '../../services/environment/spawn'

const logger = loggerService.withContext('OpenClawService')

/** On a busy computer some of its commands take a minute. */
const COMMAND_TIMEOUT_MS = 120_000
const CAPTURE_LIMIT_BYTES = 65_536
const DIAGNOSTIC_LENGTH = 2000

export interface OpenClawRuntime {
  /** Absolute. */
  path: string
  env: Environment
}

/** Why the gateway isn't started; the message is for the person. */
export class OpenClawPreflightError extends Error {
  constructor(
    readonly kind: 'preflight_failed' | 'binary_incompatible' | 'external_config_invalid',
    details = '',
  ) {
    super(t(`openclaw.errors.${kind}`, { details }))
  }
}

// ---- its own place ------------------------------------------------------------------------------------------------

/**
 * Settings, memory and logs of the OpenClaw that we run. What the person has set up for themselves lies elsewhere, and two
 * gateways can't share one folder.
 */
export const openClawFolder = (...names: string[]): string =>
  path.join(application.getPath('zentri.home'), 'openclaw', ...names)

export const openClawConfigPath = (): string => openClawFolder('openclaw.json')

/** With these the program finds our settings. */
export const openClawVariables = (): Environment => ({
  OPENCLAW_CONFIG_PATH: openClawConfigPath(),
  OPENCLAW_STATE_DIR: openClawFolder(),
})

export async function resolveOpenClawRuntime(): Promise<OpenClawRuntime> {
  await refreshShellEnv()
  const { availability } = await application.get('BinaryManager').getToolSnapshot('openclaw')
  if (availability.source === 'none' || !path.isAbsolute(availability.path))
    throw new Error('OpenClaw binary not found. Please install OpenClaw first.')
  const env = availability.source === 'system' ? await getRawShellEnv() : await getShellEnv()
  // What the person has set for their own gateway, such as its port, would go before our settings.
  const others = Object.entries(env).filter(([name]) => !name.startsWith('OPENCLAW_'))
  return { path: availability.path, env: { ...Object.fromEntries(others), ...openClawVariables() } }
}

// ---- asking it ----------------------------------------------------------------------------------------------------

interface OpenClawCommandResult {
  exitCode: number | null
  stdout: string
  stderr: string
  outputTruncated: boolean
}

export function runOpenClawCommand(
  program: string,
  args: readonly string[],
  env: Environment,
  { stdoutLimitBytes = CAPTURE_LIMIT_BYTES } = {},
): Promise<OpenClawCommandResult> {
  const { promise, resolve, reject } = Promise.withResolvers<OpenClawCommandResult>()
  const fail = (what: string, reason: unknown) => {
    logger.error(`OpenClaw preflight command ${what}`, { args, reason: sanitizeOpenClawDiagnostic(reason) })
    reject(new OpenClawPreflightError('preflight_failed'))
  }
  try {
    const child = crossPlatformSpawn(program, args, { env, stdio: ['ignore', 'pipe', 'pipe'] })
    const stdout = capture(child.stdout!, stdoutLimitBytes)
    const stderr = capture(child.stderr!, CAPTURE_LIMIT_BYTES)
    const timer = setTimeout(() => {
      fail('timed out', `${COMMAND_TIMEOUT_MS} ms`)
      if (isWin && child.pid) endTree(child.pid).catch(() => child.kill())
      else child.kill('SIGKILL')
    }, COMMAND_TIMEOUT_MS)
    child.on('error', (error) => fail('failed', error))
    child.on('close', (exitCode) => {
      clearTimeout(timer)
      const outputTruncated = stdout.isTruncated() || stderr.isTruncated()
      resolve({ exitCode, stdout: stdout.read(), stderr: stderr.read(), outputTruncated })
    })
  } catch (error) {
    fail('could not start', error)
  }
  return promise
}

function capture(stream: NodeJS.ReadableStream, limit: number) {
  const pieces: Buffer[] = []
  let size = 0
  stream.on('data', (piece: Buffer) => {
    if (size < limit) pieces.push(piece.subarray(0, limit - size))
    size += piece.length
  })
  return { read: () => Buffer.concat(pieces).toString('utf8'), isTruncated: () => size > limit }
}

// ---- what it says -------------------------------------------------------------------------------------------------

const HIDDEN = '[REDACTED]'
const NAMED_SECRET =
  /((?:api_key|apikey|token|auth|authorization|secret|password)["']?[ \t]*[:=][ \t]*)(?:"(?:[^"\\]|\\.)*"|'[^']*'|[^\s,;}\]][^\r\n,;}\]]*)/gi
const CREDENTIAL = /\b(bearer|basic)\s+[^\s"',;}\]]+/gi

/** For logs and pages: the program quotes its settings, and they hold keys. */
export const sanitizeOpenClawDiagnostic = (said: unknown): string =>
  hideSecrets(
    getErrorMessage(said).replace(NAMED_SECRET, `$1${HIDDEN}`).replace(CREDENTIAL, `$1 ${HIDDEN}`),
    HIDDEN,
  ).slice(0, DIAGNOSTIC_LENGTH)

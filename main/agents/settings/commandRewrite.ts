import path from 'node:path'

import { endsWithin } from '@shared/utils/endsWithin'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { type Environment, getBinaryExecutionEnv } from '../../services/environment/binaries'
import { executeCommand } from '../../services/environment/executeCommand'
import { getRawShellEnv } from '../../services/environment/shellEnvironment'

const logger = loggerService.withContext('CommandRewrite')

const PROBE_TIMEOUT_MS = 3000
const REWRITE_TIMEOUT_MS = 2000
const RTK_PROBE_TTL_MS = 300_000
const RTK_MIN_VERSION = '0.1.0'

interface Rtk {
  path: string
  env: Environment
}

let probed: { at: number; rtk: Promise<Rtk | undefined> } | undefined

/**
 * The command as rtk proposes it: with an output of which a model needs to read less. Nothing when there is no rtk or it
 * has no better one.
 */
export async function rewriteCommand(command: unknown): Promise<string | undefined> {
  if (typeof command !== 'string' || !command.trim()) return undefined
  const rtk = await getRtk()
  if (!rtk) return undefined
  try {
    const said = await executeCommand(rtk.path, ['rewrite', command], {
      env: rtk.env,
      timeout: REWRITE_TIMEOUT_MS,
    })
    const rewritten = said.trim()
    return rewritten && rewritten !== command ? rewritten : undefined
  } catch {
    return undefined // So it says that it knows nothing better.
  }
}

function getRtk(): Promise<Rtk | undefined> {
  if (!probed || Date.now() - probed.at >= RTK_PROBE_TTL_MS) {
    const rtk = probeRtk().catch((error: unknown) => {
      logger.warn('Failed to probe rtk', error)
      return undefined
    })
    probed = { at: Date.now(), rtk }
  }
  return probed.rtk
}

/** For tests, and after an installation. */
export const forgetRtk = (): void => {
  probed = undefined
}

async function probeRtk(): Promise<Rtk | undefined> {
  const snapshot = application.getReady('BinaryManager')?.getToolSnapshot('rtk')
  if (!snapshot || !(await endsWithin(snapshot, PROBE_TIMEOUT_MS))) {
    logger.warn('rtk snapshot probe timed out; command rewrite disabled this cycle')
    return undefined
  }
  const { availability } = await snapshot
  if (availability.source === 'none') {
    logger.debug('rtk binary not found; command rewrite disabled until it is installed in the settings')
    return undefined
  }
  const { path: program, source } = availability
  if (/^\.(cmd|bat)$/i.test(path.extname(program))) {
    logger.warn('rtk resolves to a batch wrapper; command rewrite disabled', { path: program })
    return undefined
  }
  const shell = await getRawShellEnv()
  const env = source === 'system' ? shell : { ...shell, ...getBinaryExecutionEnv() }
  const said = await executeCommand(program, ['--version'], { env, timeout: REWRITE_TIMEOUT_MS })
  const [version] = /\d+\.\d+\.\d+/.exec(said) ?? []
  if (version && version.localeCompare(RTK_MIN_VERSION, 'en', { numeric: true }) < 0) {
    logger.warn(`rtk version too old (need >= ${RTK_MIN_VERSION})`, { version })
    return undefined
  }
  logger.info('rtk available', { version, path: program })
  return { path: program, env }
}

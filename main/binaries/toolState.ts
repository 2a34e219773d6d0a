import fs from 'node:fs/promises'
import path from 'node:path'

import { type BinaryApplication, type BinaryAvailability, normalizeToolIdentity } from '@shared/data/binary'
import type { BinaryToolDefinition } from '@shared/data/preference'
import { isRecord } from '@shared/utils/isRecord'

import { isPathInside } from '../core/fs'
import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { isWin } from '../core/platform'

import { getBinaryName, getBinaryShimsDir } from '../services/environment/binaries'
import { findCommandInShellEnv, findExecutable } from '../services/environment/executables'
import { getRawShellEnv } from '../services/environment/shellEnvironment'
import type { Mise } from './Mise'

const logger = loggerService.withContext('BinaryManager')

export interface MiseInstall {
  version?: string
  active?: boolean
  /** False for one that is only wanted. */
  installed?: boolean
  install_path?: string
}
/** By what was installed, in mise's own spelling. */
export type MiseInstalls = Record<string, MiseInstall[]>

export async function listMiseInstalls(mise: Mise): Promise<MiseInstalls> {
  const listing = await mise.readJson(['ls', '--json'])
  if (!isRecord(listing)) throw new Error('mise ls --json returned a non-object shape')
  for (const [tool, installs] of Object.entries(listing)) {
    if (!Array.isArray(installs)) throw new Error(`mise ls --json returned invalid entries for ${tool}`)
    if (!installs.every(isRecord)) throw new Error(`mise ls --json returned an invalid install for ${tool}`)
  }
  return listing as MiseInstalls
}

export function installedFor({ tool }: BinaryToolDefinition, installs: MiseInstalls): MiseInstall[] {
  const identity = normalizeToolIdentity(tool)
  const key = Object.keys(installs).find((other) => normalizeToolIdentity(other) === identity)
  return installs[identity] ?? (key === undefined ? [] : installs[key]!)
}

interface ManagedState {
  application: BinaryApplication
  /** When mise has a copy that runs. */
  availability?: BinaryAvailability
}

/** Absent installs: mise could not be asked. */
export async function readManagedState(
  mise: Mise,
  definition: BinaryToolDefinition,
  installs: MiseInstalls | undefined,
): Promise<ManagedState> {
  const { name } = definition
  const shim = await findShim(name)
  const runnable = shim && (await resolveManagedBinaryPath(mise, name))
  const found = (version?: string): BinaryAvailability | undefined =>
    runnable ? { source: 'mise', path: shim, ...(version && { version }) } : undefined

  if (!installs) {
    const reason = (await mise.find()) ? 'query_failed' : 'backend_unavailable'
    return { application: { status: 'unknown', reason }, availability: found() }
  }
  const own = installedFor(definition, installs).filter((install) => install.installed !== false)
  if (own.length === 0) {
    if (runnable) return { application: { status: 'conflict' }, availability: found() }
    if (shim) logger.warn('Ignoring stale mise shim with no resolvable install', { name, shim })
    return { application: { status: 'absent' } }
  }
  const active = own.find((install) => install.active)
  const { version } = active ?? own.at(-1)!
  if (!active) return { application: { status: 'broken', version }, availability: found(version) }
  const isElsewhere = runnable && active.install_path && !(await isBelow(active.install_path, runnable))
  if (!runnable || isElsewhere) return { application: { status: 'broken', version } }
  return { application: { status: 'applied', version }, availability: found(version) }
}

async function isBelow(folder: string, file: string): Promise<boolean> {
  try {
    return isPathInside(file, await fs.realpath(folder))
  } catch {
    return false // The folder is gone.
  }
}

/** What mise runs for a name. */
export async function resolveManagedBinaryPath(mise: Mise, name: string): Promise<string | undefined> {
  try {
    const [line = ''] = (await mise.run(['which', name])).split('\n')
    if (!line.trim()) return undefined
    const file = await fs.realpath(line.trim())
    await fs.access(file, isWin ? fs.constants.F_OK : fs.constants.X_OK)
    return file
  } catch {
    return undefined // It has none, or none that runs.
  }
}

async function findShim(name: string): Promise<string | undefined> {
  const files = isWin ? [`${name}.exe`, `${name}.cmd`] : [name]
  for (const file of files.map((fileName) => path.join(getBinaryShimsDir(), fileName))) {
    try {
      await fs.access(file, isWin ? fs.constants.F_OK : fs.constants.X_OK)
      return file
    } catch {
      // Not there.
    }
  }
  return undefined
}

// ---- the person's own -----------------------------------------------------------------------------------------

/** The programs of these names that the person would get in a terminal, without any of ours. */
export async function probeSystem(names: readonly string[]): Promise<Map<string, string>> {
  const env = await getRawShellEnv()
  const own = [application.getPath('zentri.bin'), application.getPath('feature.binary.data')]
  const extensions = ['.exe', '.cmd', '.bat']
  const find = (name: string) =>
    isWin ? findExecutable(name, { env, extensions }) : findCommandInShellEnv(getBinaryName(name), env)
  const hits = await Promise.all(names.map(async (name) => [name, await find(name)] as const))
  return new Map(
    hits.filter((hit): hit is [string, string] => {
      const [, file] = hit
      return file !== undefined && !own.some((folder) => isPathInside(file, folder))
    }),
  )
}

import { isRuntimeDependency, normalizeToolIdentity } from '@shared/data/binary'
import type { BinaryToolDefinition } from '@shared/data/preference'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { loggerService } from '../core/logger'
import { backendOf, FIXED_CATALOG, RUNTIME_DEPS } from './catalog'
import type { Mise } from './Mise'
import { installedFor, listMiseInstalls, type MiseInstall, resolveManagedBinaryPath } from './toolState'

const logger = loggerService.withContext('BinaryManager')

/** A runtime may have to be downloaded too. */
const MISE_INSTALL_TIMEOUT_MS = 600_000

/** Brings a tool to the wanted version, and its runtime with it. */
export async function applyDefinition(
  mise: Mise,
  definition: BinaryToolDefinition,
  targetVersion?: string,
): Promise<void> {
  const { name, tool } = definition
  const named = tool.slice(withoutVersion(tool).length + 1)
  const version = targetVersion ?? definition.requestedVersion ?? (named || 'latest')
  const runtime = await chooseRuntime(mise, tool)
  const what = `${withoutVersion(tool)}@${version}`
  await mise.run(['use', '-g', ...(runtime ? [runtime] : []), what], MISE_INSTALL_TIMEOUT_MS)
  await mise.run(['reshim'])
  if (!(await isReady(mise, name))) throw new Error(`Tool installed but not runnable: ${name}`)
  if (targetVersion === undefined) return
  try {
    await mise.run(['prune', withoutVersion(tool)])
  } catch (error) {
    logger.warn('Failed to prune obsolete mise tool versions', { name, error: getErrorMessage(error) })
    return
  }
  await mise.run(['reshim'])
  if (!(await isReady(mise, name)))
    throw new Error(`Tool not runnable after pruning obsolete versions: ${name}`)
}

const isReady = async (mise: Mise, name: string): Promise<boolean> =>
  (await resolveManagedBinaryPath(mise, name)) !== undefined

/** The one that is in use stays: other tools were installed for it. */
async function chooseRuntime(mise: Mise, tool: string): Promise<string | undefined> {
  const usual = RUNTIME_DEPS[backendOf(tool)]
  if (!usual) return undefined
  const runtime = normalizeToolIdentity(usual)
  const installs = installedFor({ name: runtime, tool: runtime }, await listMiseInstalls(mise))
  const active = installs.find((install: MiseInstall) => install.active && install.installed !== false)
  return active?.version ? `${runtime}@${active.version}` : usual
}

function withoutVersion(tool: string): string {
  const identity = normalizeToolIdentity(tool)
  return tool.startsWith('core:') ? `core:${identity}` : identity
}

// ---- removing -------------------------------------------------------------------------------------------------

export async function removeInstallation(mise: Mise, definition: BinaryToolDefinition): Promise<void> {
  const tool = withoutVersion(definition.tool)
  await mise.run(['unuse', '-g', tool])
  await mise.run(['uninstall', '--all', tool])
  await mise.run(['reshim'])
  const left = installedFor(definition, await listMiseInstalls(mise))
  if (left.some((install) => install.installed !== false))
    throw new Error(`Tool is still installed after removal: ${definition.name}`)
}

/** The installed tools that run on this one. */
export async function findDependents(
  mise: Mise,
  { tool }: BinaryToolDefinition,
  customTools: readonly BinaryToolDefinition[],
): Promise<string[]> {
  if (!isRuntimeDependency(tool)) return []
  const runtime = normalizeToolIdentity(tool)
  const installs = await listMiseInstalls(mise)
  const names = Object.entries(installs)
    .filter(([, versions]) => versions.some((install) => install.installed !== false))
    .filter(([key]) => normalizeToolIdentity(RUNTIME_DEPS[backendOf(key)] ?? '') === runtime)
    .map(([key]) => {
      const known = [...customTools, ...FIXED_CATALOG.values()]
      return known.find((other) => normalizeToolIdentity(other.tool) === key)?.name ?? key
    })
  return [...new Set(names)].toSorted((one, other) => one.localeCompare(other))
}

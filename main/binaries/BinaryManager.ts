import {
  type BinaryApplication,
  type BinaryOperation,
  type BinaryRegistryEntry,
  type BinaryRemoval,
  type BinaryToolSnapshot,
  TOOL_KEY_RE,
} from '@shared/data/binary'
import type { BinaryToolDefinition } from '@shared/data/preference'
import type { binaryRoutes } from '@shared/ipc/binary'
import type { HandlersOf } from '@shared/ipc/define'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { hideSecrets } from '@shared/utils/hideSecrets'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { isDeepStrictEqual } from 'node:util'

import { application } from '../core/application'
import { BaseService, DependsOn, Injectable } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { refreshShellEnv } from '../services/environment/shellEnvironment'
import { FIXED_CATALOG, normalizeDefinitions, validateCustomDefinition } from './catalog'
import { applyDefinition, findDependents, removeInstallation } from './installing'
import { Mise } from './Mise'
import { queryLatestVersions, ToolRegistry } from './registry'
import { listMiseInstalls, type MiseInstalls, probeSystem, readManagedState } from './toolState'

const logger = loggerService.withContext('BinaryManager')

const CUSTOM_TOOLS = 'feature.binary.tools'
const LATEST_VERSIONS = 'feature.binary.latest_versions'
const OPERATIONS = 'binary.operations'

type Request =
  | { action: 'install'; targetVersion?: string }
  | { action: 'add'; definition: BinaryToolDefinition }
  | { action: 'remove'; definitionOnly: boolean }

/**
 * Helper programs for the person, their agents and the coding tools: ours are installed by mise, apart from everything
 * that is on the computer already, which is used as it is.
 */
@Injectable('BinaryManager')
@DependsOn(['PreferenceService', 'CacheService', 'ProxyService'])
export class BinaryManager extends BaseService {
  private stopped = new AbortController()
  private mise = new Mise(this.stopped.signal)
  /** All installations share one list of mise's. */
  private readonly mutex = new KeyedMutex()
  private readonly running = new Map<string, { request: Request; result: Promise<unknown> }>()
  private revision = 0
  private registry = new ToolRegistry(this.mise)
  private refresh: Promise<Record<string, string>> | undefined

  // ---- what there is ----------------------------------------------------------------------------------------

  async getToolSnapshots(names: readonly string[]): Promise<Record<string, BinaryToolSnapshot>> {
    const unique = [...new Set(names)]
    const [installs, own] = await Promise.all([this.listInstalls(), probeSystem(unique)])
    const snapshots = unique.map(async (name): Promise<[string, BinaryToolSnapshot]> => {
      const definition = this.findDefinition(name)
      const managed = definition && (await readManagedState(this.mise, definition, installs))
      const system = own.get(name)
      const operation = this.operations[name]
      return [
        name,
        {
          name,
          ...(definition && !FIXED_CATALOG.has(name) && { definition }),
          availability:
            managed?.availability ?? (system ? { source: 'system', path: system } : { source: 'none' }),
          ...(managed && { application: managed.application }),
          ...(operation && { operation }),
        },
      ]
    })
    return Object.fromEntries(await Promise.all(snapshots))
  }

  async getToolSnapshot(name: string): Promise<BinaryToolSnapshot> {
    return (await this.getToolSnapshots([name]))[name]!
  }

  /** Nothing when mise can't say. */
  private async listInstalls(): Promise<MiseInstalls | undefined> {
    if (!(await this.mise.find())) return undefined
    try {
      return await listMiseInstalls(this.mise)
    } catch (error) {
      logger.warn('Failed to list installed tools', error)
      return undefined
    }
  }

  private get customTools(): BinaryToolDefinition[] {
    return application.get('PreferenceService').get(CUSTOM_TOOLS)
  }

  /** Ours go before those that people have added. */
  private findDefinition(name: string): BinaryToolDefinition | undefined {
    return FIXED_CATALOG.get(name) ?? this.customTools.find((tool) => tool.name === name)
  }

  private get operations(): Readonly<Record<string, BinaryOperation>> {
    return application.get('CacheService').get(OPERATIONS) ?? {}
  }

  private setOperation(name: string, operation?: BinaryOperation): void {
    const { [name]: _before, ...others } = this.operations
    application.get('CacheService').set(OPERATIONS, operation ? { ...others, [name]: operation } : others)
    application.getReady('IpcApiService')?.broadcast('binary.availability_changed', undefined)
  }

  // ---- installing -------------------------------------------------------------------------------------------

  async installByName(name: string, targetVersion?: string): Promise<void> {
    if (targetVersion !== undefined && !TOOL_KEY_RE.test(targetVersion))
      throw new Error(`Invalid tool version: ${targetVersion}`)
    if (!this.findDefinition(name)) throw new Error(`Unknown tool: ${name}`)
    const request: Request = { action: 'install', ...(targetVersion !== undefined && { targetVersion }) }
    await this.change(name, request, async () => {
      try {
        if (!(await this.mise.find())) throw new Error('Binary backend not available')
        await this.inTurn(() => this.install(name, targetVersion))
        this.setOperation(name)
      } catch (error) {
        this.setFailed(name, 'install', error, targetVersion)
        throw error
      }
    })
  }

  private async install(name: string, targetVersion?: string): Promise<void> {
    const definition = this.findDefinition(name)
    if (!definition) throw new Error(`Unknown tool: ${name}`)
    await this.ensure(definition, targetVersion)
  }

  /** What is on the computer already stays as it is, unless it is ours and another version is wanted. */
  private async ensure(definition: BinaryToolDefinition, version?: string): Promise<void> {
    const { name } = definition
    const { application: state, availability } = await this.readForChange(name)
    if (state.status === 'applied' && (version === undefined || version === state.version)) return
    if (state.status === 'absent' && availability.source !== 'none') {
      const { source } = availability
      logger.info('Skipping managed install; tool already available from an external source', {
        name,
        source,
      })
      return
    }
    this.revision++
    await applyDefinition(this.mise, definition, version)
  }

  /** Fails only while nothing is stored: whoever has added a tool can try to install it again. */
  async addCustomTool(definition: BinaryToolDefinition): Promise<void> {
    validateCustomDefinition(definition, this.customTools)
    const { name, requestedVersion } = definition
    await this.change(name, { action: 'add', definition }, async () => {
      let isStored = false
      try {
        await this.inTurn(async () => {
          validateCustomDefinition(definition, this.customTools)
          const others = this.customTools.filter((tool) => tool.name !== name)
          await application.get('PreferenceService').set(CUSTOM_TOOLS, [...others, definition])
          isStored = true
          await this.ensure(definition, requestedVersion)
        })
        this.setOperation(name)
      } catch (error) {
        if (isStored) return this.setFailed(name, 'install', error)
        this.setOperation(name)
        throw error
      }
    })
  }

  private async readForChange(
    name: string,
  ): Promise<{ application: BinaryApplication; availability: BinaryToolSnapshot['availability'] }> {
    await refreshShellEnv()
    const { application: state, availability } = await this.getToolSnapshot(name)
    if (state?.status === 'conflict') throw new Error(`Tool ${name} resolves to a conflicting installation`)
    if (!state || state.status === 'unknown') {
      await listMiseInstalls(this.mise) // It says more about what is wrong, such as an address in the settings.
      throw new Error(`Cannot determine ${name} state: ${state?.reason ?? 'query_failed'}`)
    }
    return { application: state, availability }
  }

  // ---- removing ---------------------------------------------------------------------------------------------

  async removeTool(name: string, definitionOnly = false): Promise<BinaryRemoval> {
    if (!this.findDefinition(name)) throw new Error(`Unknown tool: ${name}`)
    if (definitionOnly && FIXED_CATALOG.has(name))
      throw new Error(`Tool ${name} is a built-in tool and has no removable definition`)
    return this.change(name, { action: 'remove', definitionOnly }, async () => {
      try {
        const result = await this.inTurn(() => this.remove(name, definitionOnly))
        this.setOperation(name)
        return result
      } catch (error) {
        this.setFailed(name, 'remove', error)
        throw error
      }
    })
  }

  private async remove(name: string, definitionOnly: boolean): Promise<BinaryRemoval> {
    const definition = this.findDefinition(name)
    if (!definition) return { status: 'removed' }
    if (definitionOnly) return this.deleteDefinition(name)
    const blocked = (reason: string, message: string): BinaryRemoval => ({
      status: 'cleanup_blocked',
      reason,
      message,
    })
    const { application: state } = await this.getToolSnapshot(name)
    if (!state || state.status === 'unknown') {
      const reason = state?.reason ?? 'query_failed'
      return blocked(reason, `Cannot determine ${name} state to remove it (${reason})`)
    }
    if (state.status === 'conflict')
      return blocked(
        'conflict',
        `${name} resolves to a conflicting installation and cannot be safely removed`,
      )
    if (state.status !== 'absent') {
      let dependents: string[]
      try {
        dependents = await findDependents(this.mise, definition, this.customTools)
      } catch (error) {
        return blocked('query_failed', getErrorMessage(error))
      }
      if (dependents.length > 0) {
        const message = `Cannot remove ${name} while installed tools depend on it: ${dependents.join(', ')}`
        return { status: 'cleanup_blocked', reason: 'dependency_blocked', message, dependents }
      }
      this.revision++
      try {
        await removeInstallation(this.mise, definition)
      } catch (error) {
        logger.warn('Failed to clean up mise tool', { name, error })
        return blocked('cleanup_failed', getErrorMessage(error))
      }
    }
    return FIXED_CATALOG.has(name) ? { status: 'removed' } : this.deleteDefinition(name)
  }

  private async deleteDefinition(name: string): Promise<BinaryRemoval> {
    const others = this.customTools.filter((tool) => tool.name !== name)
    await application.get('PreferenceService').set(CUSTOM_TOOLS, others)
    return { status: 'removed' }
  }

  // ---- one change at a time ---------------------------------------------------------------------------------

  /** Who wants the same as somebody before them waits with them; other wishes for the tool are refused meanwhile. */
  private async change<T>(name: string, request: Request, work: () => Promise<T>): Promise<T> {
    const active = this.running.get(name)
    if (active) {
      if (isDeepStrictEqual(active.request, request)) return active.result as Promise<T>
      const doing = active.request.action === 'remove' ? 'removing' : 'installing'
      throw new Error(`Tool ${name} is already ${doing}`)
    }
    const result = work().finally(() => this.running.delete(name))
    this.running.set(name, { request, result })
    const { targetVersion } = request as { targetVersion?: string }
    this.setOperation(
      name,
      request.action === 'remove'
        ? { status: 'removing' }
        : { status: 'installing', ...(targetVersion !== undefined && { targetVersion }) },
    )
    return result
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    return this.mutex.runExclusive('mise', work)
  }

  private setFailed(
    name: string,
    action: 'install' | 'remove',
    cause: unknown,
    targetVersion?: string,
  ): void {
    const error = hideSecrets(getErrorMessage(cause))
    logger.error(`Failed to ${action} ${name}`, cause)
    this.setOperation(name, {
      status: 'failed',
      action,
      error,
      ...(targetVersion !== undefined && { targetVersion }),
    })
  }

  // ---- what could be installed ------------------------------------------------------------------------------

  async searchRegistry(query: string): Promise<BinaryRegistryEntry[]> {
    return (await this.mise.find()) ? this.registry.search(query) : []
  }

  async getLatestVersions(force = false): Promise<Record<string, string>> {
    if (!force) return application.get('CacheService').getShared(LATEST_VERSIONS) ?? {}
    this.refresh ??= this.fetchLatestVersions().finally(() => (this.refresh = undefined))
    return this.refresh
  }

  private async fetchLatestVersions(): Promise<Record<string, string>> {
    if (!(await this.mise.find())) return {}
    const { revision } = this
    const definitions = [
      ...FIXED_CATALOG.values(),
      ...this.customTools.filter(({ name }) => !FIXED_CATALOG.has(name)),
    ]
    const snapshots = await this.getToolSnapshots(definitions.map(({ name }) => name))
    const applied = definitions.filter(({ name }) => snapshots[name]?.application?.status === 'applied')
    const versions = await queryLatestVersions(this.mise, applied)
    if (applied.length > 0 && Object.keys(versions).length === 0)
      throw new Error('Failed to query latest versions for all applied tools')
    return this.inTurn(async () => {
      if (revision !== this.revision) return {}
      application.get('CacheService').setShared(LATEST_VERSIONS, versions)
      return versions
    })
  }

  // ---- life -------------------------------------------------------------------------------------------------

  protected override onInit(): void {
    this.stopped = new AbortController()
    this.mise = new Mise(this.stopped.signal)
    this.registry = new ToolRegistry(this.mise)
  }

  protected override async onAllReady(): Promise<void> {
    const preferences = application.get('PreferenceService')
    const stored: unknown = preferences.get(CUSTOM_TOOLS)
    const { definitions, skipped } = normalizeDefinitions(Array.isArray(stored) ? stored : [])
    if (isDeepStrictEqual(stored, definitions)) return
    if (skipped.length > 0)
      logger.info('Normalized binary custom registry; skipped invalid or reserved entries', { skipped })
    await preferences.set(CUSTOM_TOOLS, definitions)
  }

  protected override onStop(): void {
    this.stopped.abort()
  }
}

const manager = () => application.get('BinaryManager')

export const binaryHandlers: HandlersOf<typeof binaryRoutes> = {
  'binary.get_tool_snapshots': (names) => manager().getToolSnapshots(names),
  'binary.install_tool': ({ name, targetVersion }) => manager().installByName(name, targetVersion),
  'binary.add_custom_tool': (definition) => manager().addCustomTool(definition),
  'binary.remove_tool': ({ name, definitionOnly }) => manager().removeTool(name, definitionOnly),
  'binary.get_latest_versions': (force) => manager().getLatestVersions(force),
}

import { existsSync } from 'node:fs'

import type { HandlersOf } from '@shared/ipc/define'
import type { OpenClawResult, openClawRoutes, OpenClawStatus } from '@shared/ipc/openClaw'
import { delay } from '@shared/utils/delay'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import { BaseService, DependsOn, Injectable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import type { Environment } from '../../services/environment/binaries'
import { openWebsite } from '../../services/desktop/openOutside'
import { removeProvider, writeOpenClawConfig } from './configFile'
import {
  checkPortOpen,
  endGateway,
  type GatewayProcess,
  hasEnded,
  probeGatewayHealth,
  runGateway,
  waitForGateway,
} from './gatewayProcess'
import { resolveSyncConfig } from './modelSource'
import { assertConfigValid, assertSchemaCapability } from './preflight'
import {
  openClawConfigPath,
  type OpenClawRuntime,
  openClawVariables,
  resolveOpenClawRuntime,
  runOpenClawCommand,
  sanitizeOpenClawDiagnostic,
} from './program'

const logger = loggerService.withContext('OpenClawService')

/** Beside that of a gateway which the person runs for themselves. */
const DEFAULT_PORT = 18_790
const STOP_CHECKS = 3
const STOP_CHECK_MS = 1000

/** Runs the gateway of OpenClaw on a model of the person's choice. It goes on when the application ends. */
@Injectable('OpenClawService')
@DependsOn(['PreferenceService', 'BinaryManager'])
export class OpenClawService extends BaseService {
  private status: OpenClawStatus['status'] = 'stopped'
  /** That of the gateway since its start. */
  private usedPort: number | undefined
  private gateway: GatewayProcess | undefined
  private starting = new AbortController()

  private get port(): number {
    return this.usedPort ?? choosePort()
  }

  private get isOwnRunning(): boolean {
    return this.gateway !== undefined && !hasEnded(this.gateway.child)
  }

  // ---- starting ---------------------------------------------------------------------------------------------

  async startGateway(port?: number): Promise<OpenClawResult> {
    if (this.status === 'starting') return refuse('Gateway is already starting')
    const before = this.status
    // Before the first wait: of two requests one must see the other.
    this.status = 'starting'
    this.usedPort = choosePort(port)
    this.starting = new AbortController()
    const { signal } = this.starting
    try {
      const refusal = await this.prepareAndRun(signal)
      this.status = refusal ? before : 'running'
      if (refusal) return refuse(refusal)
      logger.info(`Gateway started on port ${this.port}`)
      return { success: true }
    } catch (error) {
      const message = sanitizeOpenClawDiagnostic(error)
      // Whoever has stopped it sees to the rest, and the next start may have begun.
      if (signal.aborted) return refuse(message)
      this.status = 'error'
      logger.error('Failed to start gateway:', message)
      if (!this.isOwnRunning) await this.forgetProvider()
      return refuse(message)
    }
  }

  /** Answers why it can't be started there. */
  private async prepareAndRun(signal: AbortSignal): Promise<string | undefined> {
    const { port } = this
    const isStale = (await probeGatewayHealth(port)).status === 'healthy'
    if (!isStale && (await checkPortOpen(port)))
      return `Port ${port} is already in use by another application. Please choose a different port.`

    const runtime = await resolveOpenClawRuntime()
    const model = application.get('PreferenceService').get('feature.openclaw.selected_model_id')
    if (!model) throw new Error(t('openclaw.errors.no_model'))
    await this.writeConfig(model, runtime, signal)
    await assertConfigValid(runtime, openClawConfigPath())
    signal.throwIfAborted()
    if (isStale) {
      logger.info('Detected stale gateway on port, stopping before restart...')
      await endGateway(port, this.gateway?.child)
      if (await this.isStillOpen()) return `Port ${port} is still in use after stopping the old gateway.`
    }
    signal.throwIfAborted()
    this.gateway = runGateway(runtime)
    await waitForGateway(this.gateway, port, signal)
    return undefined
  }

  /** Brings the chosen model, its key and its address into OpenClaw's settings. */
  async syncConfig(uniqueModelId: string, port?: number): Promise<OpenClawResult> {
    if (port !== undefined) this.usedPort = port
    try {
      await this.writeConfig(uniqueModelId, await resolveOpenClawRuntime())
      return { success: true }
    } catch (error) {
      const message = sanitizeOpenClawDiagnostic(error)
      logger.error('Failed to resolve OpenClaw sync config:', message)
      return refuse(message)
    }
  }

  private async writeConfig(
    uniqueModelId: string,
    runtime: OpenClawRuntime,
    signal?: AbortSignal,
  ): Promise<void> {
    const source = resolveSyncConfig(uniqueModelId)
    const schema = await assertSchemaCapability(runtime)
    signal?.throwIfAborted()
    await writeOpenClawConfig({ port: this.port, ...source }, schema)
  }

  // ---- stopping ---------------------------------------------------------------------------------------------

  async stopGateway(): Promise<OpenClawResult> {
    this.starting.abort(new Error('Gateway was stopped'))
    try {
      await endGateway(this.port, this.gateway?.child)
      if (await this.isStillOpen()) {
        this.status = 'error'
        return refuse('Failed to stop gateway')
      }
      this.status = 'stopped'
      this.usedPort = undefined
      logger.info('Gateway stopped')
      await this.forgetProvider()
      return { success: true }
    } catch (error) {
      const message = sanitizeOpenClawDiagnostic(error)
      logger.error('Failed to stop gateway:', message)
      this.status = 'error'
      return refuse(message)
    }
  }

  private async isStillOpen(): Promise<boolean> {
    for (let check = 1; await checkPortOpen(this.port); check++) {
      if (check === STOP_CHECKS) return true
      logger.debug(`Gateway still running after stop, retrying check (${check}/${STOP_CHECKS})...`)
      await delay(STOP_CHECK_MS)
    }
    return false
  }

  private async forgetProvider(): Promise<void> {
    try {
      await removeProvider()
    } catch (error) {
      logger.error('The key of the provider stays in the settings of OpenClaw', error)
    }
  }

  protected override onAllReady(): void {
    void this.forgetUnusedProvider()
  }

  protected override async onStop(): Promise<void> {
    this.starting.abort(new Error('The application ends'))
    await this.forgetUnusedProvider()
  }

  /** A gateway that has ended by itself, or with the computer, left the key of the provider in its settings. */
  private async forgetUnusedProvider(): Promise<void> {
    if (!existsSync(openClawConfigPath()) || this.isOwnRunning) return
    if (!(await checkPortOpen(this.port)) && this.status !== 'starting') await this.forgetProvider()
  }

  // ---- the running gateway ----------------------------------------------------------------------------------

  /** Also of one that was started before the application, or without it. */
  async getStatus(): Promise<OpenClawStatus> {
    const { port } = this
    const isStarting = () => this.status === 'starting'
    if (!isStarting()) {
      const isLive = (await probeGatewayHealth(port)).status === 'healthy'
      if (!isStarting()) this.notice(isLive, port) // Else a start has begun meanwhile.
    }
    return { status: this.status, port }
  }

  private notice(isLive: boolean, port: number): void {
    if (isLive && this.status !== 'running') {
      logger.info(`Detected externally running gateway on port ${port}`)
      this.status = 'running'
    } else if (!isLive && this.status === 'running') {
      logger.warn(`Gateway on port ${port} is no longer reachable, marking as stopped`)
      this.status = 'stopped'
    }
  }

  /** The address signs one browser in, once. */
  async openDashboard(): Promise<OpenClawResult> {
    try {
      const { path, env } = await resolveOpenClawRuntime()
      const { stdout } = await runOpenClawCommand(path, ['dashboard', '--json'], env)
      const answer = parseJSON(stdout)
      const address = isRecord(answer) ? answer.browserUrl : undefined
      if (typeof address !== 'string') throw new Error(t('openclaw.errors.no_dashboard'))
      await openWebsite(address)
      return { success: true }
    } catch (error) {
      const message = sanitizeOpenClawDiagnostic(error)
      logger.error('Failed to open the dashboard:', message)
      return refuse(message)
    }
  }

  /**
   * For OpenClaw in a terminal: it talks to the gateway, which is started for it. Without a chosen model it is the person's
   * own, with their own settings.
   */
  async prepareTerminal(): Promise<Environment> {
    if (!application.get('PreferenceService').get('feature.openclaw.selected_model_id')) return {}
    if ((await this.getStatus()).status !== 'running') {
      const started = await this.startGateway()
      if (!started.success) throw new Error(started.message)
    }
    return openClawVariables()
  }
}

const choosePort = (port?: number): number =>
  port ?? application.get('PreferenceService').get('feature.openclaw.gateway_port') ?? DEFAULT_PORT

const refuse = (message: string): OpenClawResult => ({ success: false, message })

// ---- routes ---------------------------------------------------------------------------------------------------

const service = () => application.get('OpenClawService')

export const openClawHandlers: HandlersOf<typeof openClawRoutes> = {
  'openclaw.start': ({ port }) => service().startGateway(port),
  'openclaw.stop': () => service().stopGateway(),
  'openclaw.get_status': () => service().getStatus(),
  'openclaw.sync_config': ({ uniqueModelId, port }) => service().syncConfig(uniqueModelId, port),
  'openclaw.open_dashboard': () => service().openDashboard(),
}

import { setTimeout as delay } from 'node:timers/promises'

import { pageServer } from '@runtime'

import { application } from '../../core/application'
import { createLatestReconciler, type LatestReconciler } from '../../core/latestReconciler'
import {
  BaseService,
  DependsOn,
  type Disposable,
  Injectable,
  Phase,
  ServicePhase,
} from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { getInheritedProxy } from './childEnvironment'
import type { NodeProxyController, ProxyRoutingSnapshot } from './NodeProxyController'
import { type ProxyConfig, proxyConfigKey, resolveProxyConfig } from './proxyConfig'
import { ProxyScript } from './ProxyScript'
import { trustSystemCertificates } from './systemCertificates'
import { readSystemProxy } from './systemProxy'

const logger = loggerService.withContext('ProxyService')

const PREFERENCES = {
  mode: 'app.proxy.mode',
  url: 'app.proxy.url',
  bypassRules: 'app.proxy.bypass_rules',
} as const

const SYSTEM_PROXY_INTERVAL_MS = 60_000
/**
 * Without a proxy nothing is urgent: requests go directly from the first moment, and loading the HTTP client would hold
 * up the first window.
 */
const START_MS = 5000
const CERTIFICATES_MS = 1000
/** Stands for the internet at large when a script is asked. */
const SOME_ADDRESS = 'https://www.example.com/'

/** Gives pages, the main process and child processes the way to the network that the user has chosen. */
@Injectable('ProxyService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['PreferenceService'])
export class ProxyService extends BaseService {
  private appliedKey: string | null = null
  private monitor: Disposable | undefined
  private script: ProxyScript | undefined
  private controller: Promise<NodeProxyController> | undefined
  private readonly hurry = Promise.withResolvers<void>()
  private reconciler: LatestReconciler | undefined

  /** Changes whenever another configuration is in force; null before the first. */
  get appliedProxyKey(): string | null {
    return this.appliedKey
  }

  /** Waits for a change under way. */
  async getRoutingSnapshot(): Promise<ProxyRoutingSnapshot> {
    this.hurry.resolve()
    await this.reconciler?.flush()
    return (await this.getController()).getRoutingSnapshot()
  }

  protected override onReady(): void {
    const reconciler = createLatestReconciler<ProxyConfig>({
      name: 'proxy',
      getSnapshot: () => this.snapshotProxyConfig(),
      isSettled: (config) => proxyConfigKey(config) === this.appliedKey,
      apply: (config) => this.applyProxyConfig(config),
    })
    this.reconciler = this.registerDisposable(reconciler)
    const preferences = application.get('PreferenceService')
    this.registerDisposable(
      preferences.subscribeMultipleChanges(Object.values(PREFERENCES), () => {
        this.hurry.resolve()
        reconciler.request()
      }),
    )
    reconciler.request()
    void reconciler.flush().then(() => {
      const error = reconciler.getLastError()
      if (!error) return
      logger.error('Initial proxy apply failed; traffic uses the default route until the next change', error)
    })
  }

  protected override async onAllReady(): Promise<void> {
    // The first window needs the processor more, and nobody asks a server sooner.
    await delay(CERTIFICATES_MS, undefined, { ref: false })
    if (!this.isReady) return
    await trustSystemCertificates().catch((error) =>
      logger.warn(
        "The system's certificates can't be read; servers that only they vouch for are refused",
        error,
      ),
    )
  }

  protected override onStop(): void {
    this.watchSystem(false)
    this.useScript(undefined)
  }

  private async snapshotProxyConfig(): Promise<ProxyConfig> {
    const config = resolveProxyConfig(application.get('PreferenceService').getMultiple(PREFERENCES))
    if (config.mode !== 'system') return config
    try {
      const system = await readSystemProxy(getInheritedProxy())
      if (!system) return config
      const { proxyUrl, noProxy, scriptUrl } = system
      const answer = scriptUrl ? await this.useScript(scriptUrl)!.find(SOME_ADDRESS) : proxyUrl
      const proxyRules = answer === 'direct' ? undefined : answer
      return { ...config, proxyRules, proxyBypassRules: noProxy.join(','), scriptUrl }
    } catch (error) {
      logger.warn('Failed to read OS system proxy; applying bare system mode', error)
      return config
    }
  }

  private async applyProxyConfig(config: ProxyConfig): Promise<void> {
    const { mode, proxyRules, proxyBypassRules = '', scriptUrl } = config
    logger.info(`apply proxy: ${mode} ${withoutLogin(proxyRules)} ${proxyBypassRules}`)
    this.watchSystem(mode === 'system')
    if (!this.controller && !proxyRules && !scriptUrl) {
      await Promise.race([this.hurry.promise, delay(START_MS, undefined, { ref: false })])
      if (!this.isReady) return // It has stopped meanwhile.
    }
    const controller = await this.getController()
    controller.configure(config, this.useScript(scriptUrl))
    pageServer.setProxyRoute(controller.findRoute)
    this.appliedKey = proxyConfigKey(config)
  }

  private getController(): Promise<NodeProxyController> {
    this.controller ??= import('./NodeProxyController').then(
      (module) => new module.NodeProxyController(logger),
    )
    return this.controller
  }

  /** The system tells nobody when its proxy changes. */
  private watchSystem(isNeeded: boolean): void {
    if (isNeeded) {
      this.monitor ??= this.registerInterval(() => this.reconciler?.request(), SYSTEM_PROXY_INTERVAL_MS)
    } else {
      this.monitor?.dispose()
      this.monitor = undefined
    }
  }

  /** At most one script runs, and goes on while its address stays. */
  private useScript(url: string | undefined): ProxyScript | undefined {
    if (this.script?.url === url) return this.script
    this.script?.dispose()
    this.script = url ? new ProxyScript(url) : undefined
    return this.script
  }
}

function withoutLogin(address = ''): string {
  return address.replace(/^(.*?\/\/)?.*@/, '$1')
}

import { EventEmitter } from 'node:events'
import { setImmediate as nextTurn } from 'node:timers/promises'

import { DIAGNOSTICS_ENABLED } from '../diagnostics'
import { loggerService } from '../logger'
import { profilePhase, type ServiceSpan } from '../phaseProfile'
import type { BaseService } from './BaseService'
import { formatBootstrapSummary, formatDuration } from './bootstrapSummary'
import { DependencyResolver, type PhaseAdjustment } from './DependencyResolver'
import { ServiceContainer } from './ServiceContainer'
import { LifecycleEvents, LifecycleState, Phase, ServiceInitError } from './types'

const logger = loggerService.withContext('Lifecycle')

const since = (start: number): string => formatDuration(performance.now() - start)

/** Drives the services of the container through their states, and reports each step as an event. */
export class LifecycleManager extends EventEmitter {
  private static manager: LifecycleManager | undefined

  static getInstance(): LifecycleManager {
    return (LifecycleManager.manager ??= new LifecycleManager())
  }

  static reset(): void {
    LifecycleManager.manager = undefined
  }

  private readonly container = ServiceContainer.getInstance()
  private readonly resolver = new DependencyResolver()
  private initializationOrder: string[] = []
  private initialized = false
  private readonly phases: Promise<void>[] = []
  /** Whether the shutdown has begun. If that happens during the start, the current layer still starts, but no other. */
  private isEnding = false
  private readonly phaseAdjustments: PhaseAdjustment[] = []
  private readonly serviceTiming = new Map<string, number>()
  private readonly servicePhase = new Map<string, Phase>()
  private readonly phaseTiming = new Map<Phase, { duration: number; serviceCount: number }>()
  private readonly serviceSpans = new Map<string, ServiceSpan>()
  /** Dependents that were paused or stopped together with a service, in that order, keyed by the service. */
  private readonly pausedByCascade = new Map<string, Set<string>>()
  private readonly stoppedByCascade = new Map<string, Set<string>>()

  getInitializationOrder(): string[] {
    return [...this.initializationOrder]
  }

  isInitialized(): boolean {
    return this.initialized
  }

  // ---- start ------------------------------------------------------------------------------------------

  /** Starts the services of the phase that have not been started yet: more may be registered later. */
  startPhase(phase: Phase): Promise<void> {
    const started = this.runPhase(phase)
    this.phases.push(started)
    return started
  }

  private async runPhase(phase: Phase): Promise<void> {
    this.validateAndAdjustPhases()
    const nodes = this.container
      .buildDependencyGraph(phase)
      .filter(({ name }) => !this.servicePhase.has(name))
    if (nodes.length === 0) {
      logger.debug(`No services registered for phase: ${phase}`)
      if (phase === Phase.WhenReady) this.initialized = true
      return
    }
    const layers = this.resolver.resolveLayered(nodes)
    const shape = layers.map((layer) => `[${layer.join(', ')}]`).join(' -> ')
    logger.info(`--- ${phase} start (${nodes.length} services) --- ${shape}`)

    const start = performance.now()
    const started: string[] = []
    const profile = DIAGNOSTICS_ENABLED ? await profilePhase(phase, start) : undefined
    try {
      for (const layer of layers) {
        if (this.isEnding) break
        await this.startLayer(phase, layer, start)
        started.push(...layer)
        await nextTurn() // Otherwise the browser would wait for responses until all services are running.
      }
    } finally {
      await profile?.finish(layers.flat().flatMap((name) => this.serviceSpans.get(name) ?? []))
    }

    this.initializationOrder.push(...started)
    const duration = performance.now() - start
    const before = this.phaseTiming.get(phase) ?? { duration: 0, serviceCount: 0 }
    this.phaseTiming.set(phase, {
      duration: before.duration + duration,
      serviceCount: before.serviceCount + nodes.length,
    })
    logger.info(`--- ${phase} complete (${formatDuration(duration)}) ---`)
    if (phase === Phase.WhenReady) this.initialized = true
  }

  /** Calls `onAllReady` of all services, without waiting for it. */
  allReady(): void {
    if (this.isEnding) return
    for (const name of this.initializationOrder) {
      const service = this.container.getInstance(name)
      if (!service?.isReady) continue // The program goes on without it.
      service._doAllReady().catch((error: unknown) => {
        logger.error(`Service '${name}' onAllReady failed:`, error)
        this.report('SERVICE_ERROR', name, LifecycleState.Ready, error)
      })
    }
    this.emit(LifecycleEvents.ALL_SERVICES_READY)
  }

  getBootstrapSummary(totalDuration: number, excludedCount: number): string {
    return formatBootstrapSummary({
      totalDuration,
      excludedCount,
      names: this.initializationOrder,
      adjustments: this.phaseAdjustments.length,
      timing: this.serviceTiming,
      phaseOf: this.servicePhase,
      phaseTiming: this.phaseTiming,
      excluded: this.container.getExcludedByPhase(),
      tagsOf: (name) => this.getServiceTags(name),
    })
  }

  /** Tags for the summary of the start: "C" for a conditional and "A" for an activatable service, else spaces. */
  getServiceTags(name: string): string {
    const isConditional = (this.container.getMetadata(name)?.conditions.length ?? 0) > 0
    return (isConditional ? 'C' : ' ') + (this.container.getInstance(name)?.isActivatable ? 'A' : ' ')
  }

  private validateAndAdjustPhases(): void {
    const adjustments = this.resolver.validateAndAdjustPhases(this.container.buildDependencyGraph())
    for (const { serviceName, adjustedPhase } of adjustments) {
      this.container.updatePhase(serviceName, adjustedPhase)
    }
    this.phaseAdjustments.push(...adjustments)
  }

  /** Starts the services of a layer. All of them settle, even if one fails, so that none is left half started. */
  private async startLayer(phase: Phase, layer: readonly string[], epoch: number): Promise<void> {
    for (const name of layer) this.servicePhase.set(name, phase)
    const results = await Promise.allSettled(layer.map((name) => this.initializeService(name, epoch)))
    const failure = results.find((result) => result.status === 'rejected')
    if (failure) throw failure.reason
  }

  private async initializeService(name: string, epoch: number): Promise<void> {
    const metadata = this.container.getMetadata(name)
    if (!metadata) return
    this.report('SERVICE_INITIALIZING', name, LifecycleState.Initializing)
    const start = performance.now()
    try {
      const service =
        metadata.conditions.length > 0 ? this.container.getOptional(name) : this.container.get(name)
      if (!service) return
      await service._doInit()
    } catch (error) {
      this.handleStartFailure(name, error)
      return
    }
    const duration = performance.now() - start
    this.serviceTiming.set(name, duration)
    if (DIAGNOSTICS_ENABLED) {
      const startOffset = start - epoch
      this.serviceSpans.set(name, { name, startOffset, endOffset: startOffset + duration, duration })
    }
    logger.debug(`Service '${name}' initialized (${formatDuration(duration)})`)
    this.report('SERVICE_READY', name, LifecycleState.Ready)
  }

  private handleStartFailure(name: string, error: unknown): void {
    this.report('SERVICE_ERROR', name, LifecycleState.Stopped, error)
    logger.error(`Service '${name}' initialization failed:`, error)
    const strategy = this.container.getMetadata(name)?.errorStrategy
    if (strategy === 'fail-fast') throw new ServiceInitError(name, error)
    if (strategy === 'graceful') logger.warn(`Continuing despite error in '${name}'`)
  }

  // ---- end --------------------------------------------------------------------------------------------

  async stopAll(): Promise<void> {
    this.isEnding = true
    await Promise.allSettled(this.phases)
    logger.info('Stopping all services...')
    const start = performance.now()
    for (const name of this.initializationOrder.toReversed()) await this.stopSingle(name)
    logger.info(`All services stopped (${since(start)})`)
  }

  async destroyAll(): Promise<void> {
    logger.info('Destroying all services...')
    const start = performance.now()
    for (const name of this.initializationOrder.toReversed()) await this.destroyService(name)
    this.initialized = false
    this.initializationOrder = []
    this.pausedByCascade.clear()
    this.stoppedByCascade.clear()
    logger.info(`All services destroyed (${since(start)})`)
  }

  private async stopSingle(name: string): Promise<void> {
    const service = this.container.getInstance(name)
    if (!service || service.state === LifecycleState.Stopped) return
    this.report('SERVICE_STOPPING', name, LifecycleState.Stopping)
    const start = performance.now()
    try {
      await service._doStop()
      this.report('SERVICE_STOPPED', name, LifecycleState.Stopped)
      logger.debug(`Service '${name}' stopped (${since(start)})`)
    } catch (error) {
      logger.error(`Error stopping service '${name}':`, error)
    }
  }

  private async destroyService(name: string): Promise<void> {
    const service = this.container.getInstance(name)
    if (!service || service.state === LifecycleState.Destroyed) return
    try {
      await service._doDestroy()
      this.report('SERVICE_DESTROYED', name, LifecycleState.Destroyed)
    } catch (error) {
      logger.error(`Error destroying service '${name}':`, error)
    }
    for (const cascades of [this.pausedByCascade, this.stoppedByCascade]) {
      cascades.delete(name)
      for (const members of cascades.values()) members.delete(name)
    }
  }

  // ---- single services, together with those that depend on them ---------------------------------------

  async pause(name: string): Promise<void> {
    const service = this.find(name, 'pause')
    if (!service) return
    if (service.state !== LifecycleState.Ready) {
      logger.warn(`Cannot pause: service '${name}' is not in Ready state (current: ${service.state})`)
      return
    }
    const dependents = this.dependentsOf(name)
    const isRunning = (other: string): boolean =>
      this.isInState(other, (state) => state !== LifecycleState.Paused && state !== LifecycleState.Stopped)
    const stubborn = [...dependents, name].find(
      (other) => isRunning(other) && !this.container.getInstance(other)?.isPausable,
    )
    if (stubborn) {
      logger.error(
        `Cannot pause '${name}': dependent service '${stubborn}' does not implement Pausable. This is a design error - ensure all services in the dependency chain support pause/resume.`,
      )
      return
    }
    const cascade = new Set<string>()
    this.pausedByCascade.set(name, cascade)
    for (const dependent of dependents.toReversed()) {
      if (!isRunning(dependent)) continue
      await this.pauseSingle(dependent)
      cascade.add(dependent)
    }
    await this.pauseSingle(name)
    logger.info(`Service '${name}' paused (cascaded: ${dependents.length} dependents)`)
  }

  async resume(name: string): Promise<void> {
    const service = this.find(name, 'resume')
    if (!service) return
    if (service.state !== LifecycleState.Paused) {
      logger.warn(`Cannot resume: service '${name}' is not in Paused state (current: ${service.state})`)
      return
    }
    const cascade = [...(this.pausedByCascade.get(name) ?? [])]
    const isPaused = (other: string): boolean =>
      this.isInState(other, (state) => state === LifecycleState.Paused)
    const stubborn = [name, ...cascade].find(
      (other) => isPaused(other) && !this.container.getInstance(other)?.isPausable,
    )
    if (stubborn) {
      logger.error(`Cannot resume '${stubborn}': service does not implement Pausable.`)
      return
    }
    for (const member of [name, ...cascade.toReversed()]) {
      if (isPaused(member)) await this.resumeSingle(member)
    }
    this.pausedByCascade.delete(name)
    logger.info(`Service '${name}' resumed (cascaded: ${cascade.length} dependents)`)
  }

  async stop(name: string): Promise<void> {
    const service = this.find(name, 'stop')
    if (!service) return
    if (service.state !== LifecycleState.Ready && service.state !== LifecycleState.Paused) {
      logger.warn(
        `Cannot stop: service '${name}' is not in Ready or Paused state (current: ${service.state})`,
      )
      return
    }
    const dependents = this.dependentsOf(name)
    const cascade = new Set<string>()
    this.stoppedByCascade.set(name, cascade)
    const isAlive = (state: LifecycleState): boolean =>
      state !== LifecycleState.Stopped && state !== LifecycleState.Destroyed
    for (const dependent of dependents.toReversed()) {
      if (!this.isInState(dependent, isAlive)) continue
      await this.stopSingle(dependent)
      cascade.add(dependent)
    }
    await this.stopSingle(name)
    logger.info(`Service '${name}' stopped (cascaded: ${dependents.length} dependents)`)
  }

  async start(name: string): Promise<void> {
    const service = this.find(name, 'start')
    if (!service) return
    if (service.state !== LifecycleState.Stopped) {
      logger.warn(`Cannot start: service '${name}' is not in Stopped state (current: ${service.state})`)
      return
    }
    const isStopped = (other: string): boolean =>
      this.isInState(other, (state) => state === LifecycleState.Stopped)
    for (const dependency of this.resolver.getDependencies(name, this.container.buildDependencyGraph())) {
      if (isStopped(dependency)) await this.start(dependency)
    }
    // The start of a dependency also restarts this service, if it was stopped together with it.
    if (isStopped(name) && !(await this.startSingle(name, 'started'))) return
    const cascade = [...(this.stoppedByCascade.get(name) ?? [])]
    for (const member of cascade.toReversed()) {
      if (isStopped(member)) await this.startSingle(member, 'started (cascade)')
    }
    this.stoppedByCascade.delete(name)
    logger.info(`Service '${name}' started (cascaded: ${cascade.length} dependents)`)
  }

  async restart(name: string): Promise<void> {
    const service = this.find(name, 'restart')
    if (!service) return
    if (service.state === LifecycleState.Stopped) return this.start(name)
    if (service.state !== LifecycleState.Ready && service.state !== LifecycleState.Paused) {
      logger.warn(
        `Cannot restart: service '${name}' is not in Ready or Paused state (current: ${service.state})`,
      )
      return
    }
    logger.info(`Restarting service '${name}'...`)
    await this.stop(name)
    await this.start(name)
    logger.info(`Service '${name}' restarted`)
  }

  async activate(name: string): Promise<void> {
    const service = this.find(name, 'activate')
    if (!service) return
    if (service.state !== LifecycleState.Ready) {
      logger.warn(`Cannot activate: '${name}' not Ready (${service.state})`)
    } else if (!service.isActivatable) {
      logger.error(`Cannot activate: '${name}' does not implement Activatable`)
    } else if (!service.isActivated) {
      try {
        await service._doActivate()
        this.report('SERVICE_ACTIVATED', name, LifecycleState.Ready)
      } catch (error) {
        logger.error(`Error activating '${name}':`, error)
        this.report('SERVICE_ERROR', name, LifecycleState.Ready, error)
      }
    }
  }

  async deactivate(name: string): Promise<void> {
    const service = this.find(name, 'deactivate')
    if (!service) return
    if (!service.isActivatable) {
      logger.error(`Cannot deactivate: '${name}' does not implement Activatable`)
    } else if (!service.isActivated) {
      return
    } else if (service.state !== LifecycleState.Ready) {
      logger.warn(`Cannot deactivate: '${name}' not Ready (${service.state})`)
    } else {
      try {
        await service._doDeactivate()
        this.report('SERVICE_DEACTIVATED', name, LifecycleState.Ready)
      } catch (error) {
        logger.error(`Error deactivating '${name}':`, error)
        this.report('SERVICE_ERROR', name, LifecycleState.Ready, error)
      }
    }
  }

  private async pauseSingle(name: string): Promise<void> {
    const service = this.container.getInstance(name)
    if (!service || service.state === LifecycleState.Paused) return
    this.report('SERVICE_PAUSING', name, LifecycleState.Pausing)
    const start = performance.now()
    try {
      if (!(await service._doPause())) return
      this.report('SERVICE_PAUSED', name, LifecycleState.Paused)
      logger.info(`Service '${name}' paused (${since(start)})`)
    } catch (error) {
      logger.error(`Error pausing service '${name}':`, error)
      this.report('SERVICE_ERROR', name, service.state, error)
    }
  }

  private async resumeSingle(name: string): Promise<void> {
    const service = this.container.getInstance(name)
    if (!service || service.state !== LifecycleState.Paused) return
    this.report('SERVICE_RESUMING', name, LifecycleState.Resuming)
    const start = performance.now()
    try {
      if (!(await service._doResume())) return
      this.report('SERVICE_RESUMED', name, LifecycleState.Ready)
      logger.info(`Service '${name}' resumed (${since(start)})`)
    } catch (error) {
      logger.error(`Error resuming service '${name}':`, error)
      this.report('SERVICE_ERROR', name, service.state, error)
    }
  }

  /** Starts one service. Returns false if it has failed and its error strategy lets the others go on. */
  private async startSingle(name: string, done: string): Promise<boolean> {
    this.report('SERVICE_INITIALIZING', name, LifecycleState.Initializing)
    const start = performance.now()
    try {
      await this.container.get(name)._doInit()
    } catch (error) {
      this.handleStartFailure(name, error)
      return false
    }
    this.report('SERVICE_READY', name, LifecycleState.Ready)
    logger.info(`Service '${name}' ${done} (${since(start)})`)
    return true
  }

  private find(name: string, action: string): BaseService | undefined {
    const service = this.container.getInstance(name)
    if (!service) logger.warn(`Cannot ${action}: service '${name}' not found`)
    return service
  }

  private dependentsOf(name: string): string[] {
    return this.resolver.getDependents(name, this.container.buildDependencyGraph())
  }

  private isInState(name: string, holds: (state: LifecycleState) => boolean): boolean {
    const service = this.container.getInstance(name)
    return service !== undefined && holds(service.state)
  }

  private report(
    event: keyof typeof LifecycleEvents,
    name: string,
    state: LifecycleState,
    error?: unknown,
  ): void {
    this.emit(LifecycleEvents[event], error === undefined ? { name, state } : { name, state, error })
  }
}

import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { app, dialogs, messages, type Page } from '@runtime'

import { IpcChannel } from '@shared/ipc/IpcChannel'
import { endsWithin } from '@shared/utils/endsWithin'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { bootConfigService } from './bootConfig'
import { STARTER } from './installation/installation'
import { isOnTrial, postponeTrial } from './installation/trial'
import { validateSender } from './ipc/sender'
import {
  type Disposable,
  formatDuration,
  LifecycleManager,
  MendableStartError,
  Phase,
  type ServiceClass,
  ServiceContainer,
  ServiceInitError,
} from './lifecycle'
import { loggerService } from './logger'
import { buildPathMap, CREATED_ON_USE, type PathKey, type PathMap } from './paths'
import { isDev, isPortable } from './platform'
import { tellBySystem } from './tellBySystem'
import { askAboutBootConfig, askAboutFailedService } from './startDialogs'

const logger = loggerService.withContext('Application')

/** The longest a shutdown may take; jobs, sessions and services share it. */
export const SHUTDOWN_TIMEOUT_MS = 10_000
/**
 * Longest wait for the page of the first window before the other services start. On a slower computer a longer one
 * would make no difference.
 */
const PAGE_PATIENCE_MS = 100
/** Time at shutdown for the last requests of pages to complete. The services end whatever takes longer. */
const LAST_WISHES_MS = 1000

interface RelaunchOptions {
  execPath?: string
  args?: string[]
}

/** The services by name. `main/serviceList.ts` adds them to this interface, since `main/core` must not import them. */
export interface Services {}
export type ServiceName = keyof Services & string

/** Unfinished work that keeps the program open until it is disposed. */
interface QuitHold extends Disposable {
  id: string
}

/** The root of the main process: starts and ends it, and finds its services and paths. */
class Application {
  private pathMap: PathMap | undefined
  private readonly ensuredKeys = new Set<PathKey>()
  private isBootstrapped = false
  private shutdownInProgress: Promise<void> | undefined
  private quitting = false
  /** Message that the system shows after the shutdown, when no window can say any more why the program ends. */
  lastWords: [title: string, text: string] | undefined
  private readonly quitPreventionHolds = new Map<string, string>()
  private readonly ipcQuitHolds = new Map<string, QuitHold>()

  // ---- services ---------------------------------------------------------------------------------------

  registerAll(services: Readonly<Record<string, ServiceClass>>): void {
    for (const service of Object.values(services)) ServiceContainer.getInstance().register(service)
  }

  get<Name extends ServiceName>(name: Name): Services[Name] {
    return ServiceContainer.getInstance().get(name) as Services[Name]
  }

  /** The service if it is up already, for code that also runs before or without it. */
  getReady<Name extends ServiceName>(name: Name): Services[Name] | undefined {
    const service = ServiceContainer.getInstance().getInstance(name)
    return service?.isReady ? (service as Services[Name]) : undefined
  }

  // ---- paths ------------------------------------------------------------------------------------------

  /** Determines all paths for the lifetime of the process. Call it after the last change of the runtime's own paths. */
  initPathRegistry(): void {
    this.pathMap = buildPathMap()
    this.ensuredKeys.clear()
  }

  getPath(key: PathKey, filename?: string): string {
    if (!this.pathMap) {
      throw new Error(
        `The path '${key}' was asked for before initPathRegistry(), which follows the last change of the runtime's paths`,
      )
    }
    const location = this.pathMap[key]
    this.ensureFolder(key, location)
    if (filename === undefined) return location
    if (path.isAbsolute(filename) || filename.includes('..') || filename.includes(path.sep)) {
      logger.warn(
        `Application.getPath: filename "${filename}" should be a single relative segment (no absolute paths, no '..', no separators). Consider registering a new key in pathRegistry if you need a deeper path.`,
      )
    }
    return path.join(location, filename)
  }

  private ensureFolder(key: PathKey, location: string): void {
    if (this.ensuredKeys.has(key) || !CREATED_ON_USE.has(key)) return
    this.ensuredKeys.add(key)
    const folder = key.endsWith('file') ? path.dirname(location) : location
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
    } catch (error) {
      // The caller gets the error itself when it uses the path, and can say what it was for.
      logger.warn(
        `application.getPath: mkdir failed for key '${key}' at '${folder}'. Returning path anyway. Error: ${getErrorMessage(error)}`,
      )
    }
  }

  // ---- start ------------------------------------------------------------------------------------------

  /**
   * Starts the registered services, which opens the first window, then those that `registerOthers` adds. Until all are
   * running, requests of pages wait.
   */
  async bootstrap(registerOthers: () => Promise<void>): Promise<void> {
    if (this.isBootstrapped) {
      logger.warn('Already bootstrapped')
      return
    }
    if (!this.pathMap) {
      throw new Error(
        'Call initPathRegistry() before bootstrap(), once the location of the user data is resolved',
      )
    }
    this.setupSignalHandlers()
    this.setupQuitHandlers()
    logger.info('Bootstrapping...')
    if (bootConfigService.hasLoadError()) await this.handleBootConfigError()

    const manager = LifecycleManager.getInstance()
    const start = performance.now()
    try {
      await this.startServices(manager, registerOthers)
    } catch (error) {
      if (!(error instanceof ServiceInitError)) throw error
      await this.handleFatalServiceError(error)
      return
    }
    const duration = performance.now() - start
    logger.info(`Bootstrap complete (${formatDuration(duration)})`)
    const { excluded } = ServiceContainer.getInstance().getRegistrationSummary()
    logger.debug(`\n${manager.getBootstrapSummary(duration, excluded)}`)
  }

  private async startServices(manager: LifecycleManager, registerOthers: () => Promise<void>): Promise<void> {
    const allUp = Promise.withResolvers<void>()
    messages.holdUntil(allUp.promise)
    const firstPage = new Promise<void>((resolve) => {
      const stop = app.on('page-created', (page) => {
        stop()
        page.once('did-navigate', () => resolve())
      })
    })
    await manager.startPhase(Phase.BeforeReady)
    await app.whenReady()
    await manager.startPhase(Phase.WhenReady)

    await registerOthers()
    const { total, excluded } = ServiceContainer.getInstance().getRegistrationSummary()
    logger.info(`Registered ${total} services (${excluded} excluded)`)
    // The other services block this thread while they start, and the browser needs its responses to load the page.
    await Promise.race([firstPage, delay(PAGE_PATIENCE_MS)])
    // The result is needed only at the end, but a rejection has to be handled from the start.
    const background = Promise.allSettled([manager.startPhase(Phase.Background)])
    await manager.startPhase(Phase.BeforeReady)
    await manager.startPhase(Phase.WhenReady)
    allUp.resolve()
    this.isBootstrapped = true
    const [outcome] = await background
    if (outcome.status === 'rejected') {
      if (outcome.reason instanceof ServiceInitError) throw outcome.reason
      logger.error('Background phase failed:', outcome.reason)
    }
    manager.allReady()
  }

  private async handleFatalServiceError({ serviceName, cause }: ServiceInitError): Promise<void> {
    logger.error(`Fatal service initialization error: ${serviceName}`, cause)
    if (isOnTrial()) this.forceExit(1) // The previous version is restored without asking the user.
    await app.whenReady()
    const remedy = cause instanceof MendableStartError ? cause.remedy : undefined
    const answer = await askAboutFailedService(serviceName, cause, remedy?.button)
    if (answer === 'exit') {
      logger.info(`User chose to exit due to ${serviceName} initialization failure`)
      this.forceExit(1)
    }
    if (answer === 'mend') remedy?.apply()
    logger.info(`User chose to ${answer} after ${serviceName} initialization failure`)
    await this.relaunch()
  }

  private async handleBootConfigError(): Promise<void> {
    postponeTrial() // The trial of an update would be over before the user has answered.
    const error = bootConfigService.getLoadError()!
    logger.warn(`Boot config load error: ${error.type} - ${error.message}`)
    await app.whenReady()
    const answer = await askAboutBootConfig(error)
    if (answer === 'exit') {
      logger.info('User chose to exit after boot config error')
      this.forceExit(1)
    }
    if (answer === 'continue') {
      logger.info('User chose to continue with defaults after boot config error')
      bootConfigService.clearLoadError()
      return
    }
    const repairs = {
      read_error: { action: 'restart', run: () => {} },
      validation_error: { action: 'repair and restart', run: () => bootConfigService.repair() },
      parse_error: { action: 'reset and restart', run: () => bootConfigService.reset() },
    }
    const { action, run } = repairs[error.type]
    run()
    logger.info(`User chose to ${action} after boot config error`)
    await this.relaunch()
  }

  // ---- end --------------------------------------------------------------------------------------------

  /** True while the process is on its way out: windows close then instead of hiding. */
  get isQuitting(): boolean {
    return this.quitting
  }

  /** Asks to quit; unfinished work may refuse it. */
  quit(): void {
    app.quit()
  }

  /** Marks the program as quitting, for the updater, which quits in its own way. */
  markQuitting(): void {
    this.quitting = true
  }

  /** Refuses every quit until the hold is disposed. */
  preventQuit(reason: string): QuitHold {
    const id = randomUUID()
    this.quitPreventionHolds.set(id, reason)
    logger.info(`Quit prevention hold added: "${reason}" (id: ${id})`)
    const dispose = (): void => {
      if (this.quitPreventionHolds.delete(id)) logger.info(`Quit prevention hold removed (id: ${id})`)
    }
    return { id, dispose }
  }

  /** Stops all services in the reverse order of their start. Further calls return the same promise. */
  shutdown(): Promise<void> {
    if (this.shutdownInProgress) logger.warn('Already shutting down')
    return (this.shutdownInProgress ??= this.endServices())
  }

  /**
   * Shuts the services down, unless that takes too long, and restarts the program. It waits for the pending requests of
   * pages, so their handlers must not wait for it.
   */
  async restart(): Promise<never> {
    const timer = setTimeout(() => {
      logger.warn('Shutdown timed out before relaunch — relaunching anyway')
      void this.relaunch()
    }, SHUTDOWN_TIMEOUT_MS)
    try {
      await this.shutdown()
    } catch (error) {
      logger.error('Error during shutdown before relaunch:', error)
    }
    clearTimeout(timer)
    return this.relaunch()
  }

  /** Restarts the program and ends this process at once, without stopping the services. */
  async relaunch(options: RelaunchOptions = {}): Promise<never> {
    if (isDev) {
      logger.warn('Relaunch is not supported in dev mode. Please restart manually.')
      await dialogs.showMessageBox({
        type: 'info',
        title: 'Manual Restart Required',
        message: 'Auto-relaunch is not available in development mode.',
        detail: 'The application will now exit. Start it again with "npm run dev".',
        buttons: ['OK'],
      })
    } else {
      app.relaunch(describeNewInstance(options))
    }
    return this.forceExit(0)
  }

  /** Ends the process at once, without stopping the services. */
  forceExit(code: number): never {
    try {
      bootConfigService.flush()
    } catch (error) {
      logger.warn('bootConfig flush error:', error)
    }
    loggerService.finish()
    return app.exit(code)
  }

  private async endServices(): Promise<void> {
    this.quitting = true
    logger.info('Shutting down...')
    const start = performance.now()
    try {
      bootConfigService.flush()
    } catch (error) {
      logger.warn('bootConfig flush error:', error)
    }
    // Pages save what was just typed when they close, so the services that store it must still be running.
    await app.closeWindows()
    await endsWithin(app.whenHeard(), LAST_WISHES_MS)
    await LifecycleManager.getInstance().stopAll()
    await LifecycleManager.getInstance().destroyAll()
    logger.info(`Shutdown complete (${formatDuration(performance.now() - start)})`)
  }

  /** Shuts down and exits with code 0, or with 1 when that takes too long. */
  private async shutDownAndExit(afterTimeout: string): Promise<never> {
    const timer = setTimeout(() => {
      logger.warn(afterTimeout)
      this.forceExit(1)
    }, SHUTDOWN_TIMEOUT_MS)
    try {
      await this.shutdown()
    } catch (error) {
      logger.error('Error during shutdown:', error)
    }
    clearTimeout(timer)
    if (this.lastWords) await tellBySystem(...this.lastWords)
    return this.forceExit(0)
  }

  private setupSignalHandlers(): void {
    // SIGHUP says that the terminal has closed from which the program was started.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
      process.on(signal, () => {
        postponeTrial()
        void this.shutDownAndExit('Forced exit after shutdown timeout')
      })
    }
  }

  private setupQuitHandlers(): void {
    app.on('before-quit', (request) => {
      const reasons = [...this.quitPreventionHolds.values()]
      this.quitting = reasons.length === 0
      if (this.quitting) return
      request.prevent()
      logger.info(`Quit prevented: ${reasons.join(', ')}`)
    })
    app.on('will-quit', (request) => {
      // Also when a signal has started the shutdown: if the quit went on, it would cut that short.
      request.prevent()
      void this.shutDownAndExit('Forced exit after shutdown timeout (will-quit)')
    })
  }

  // ---- what pages may ask -----------------------------------------------------------------------------

  /** Registers the handlers for requests of pages. Call it before the first window opens. */
  registerApplicationIpc(): void {
    const handle = (channel: string, handler: (value: string, page: Page) => unknown): void => {
      messages.handle(channel, (event, value: string) => {
        if (!validateSender(event)) throw new Error(`Rejected request from untrusted sender: ${channel}`)
        return handler(value, event.sender)
      })
    }
    // A page may request a restart, but not choose the program that starts. Answers that are still streaming are stored
    // first.
    handle(IpcChannel.Application_Relaunch, () => void this.restart())
    handle(IpcChannel.Application_PreventQuit, (reason, page) => {
      const hold = this.preventQuit(reason)
      this.ipcQuitHolds.set(hold.id, hold)
      // A closed page can't release its hold, and the user could never quit.
      page.once('destroyed', () => this.allowQuit(hold.id))
      page.once('did-navigate', () => this.allowQuit(hold.id))
      return hold.id
    })
    handle(IpcChannel.Application_AllowQuit, (id) => this.allowQuit(id))
  }

  private allowQuit(id: string): void {
    this.ipcQuitHolds.get(id)?.dispose()
    this.ipcQuitHolds.delete(id)
  }
}

export const application = new Application()

function describeNewInstance({ execPath, args }: RelaunchOptions): RelaunchOptions {
  // AppImages and portable programs unpack themselves to a temporary folder: what must start again is the user's own
  // file.
  if (process.env.APPIMAGE) {
    return { execPath: process.env.APPIMAGE, args: ['--appimage-extract-and-run', ...(args ?? [])] }
  }
  if (isPortable && process.env.PORTABLE_EXECUTABLE_FILE) {
    return { execPath: process.env.PORTABLE_EXECUTABLE_FILE, args }
  }
  return STARTER ? { execPath: STARTER, args: args ?? process.argv.slice(2) } : { execPath, args }
}

import { type MessageEvent, type MessageListener, messages, type RequestHandler } from '@runtime'

import { validateSender } from '../ipc/sender'
import { loggerService } from '../logger'
import { type Disposable, toDisposable } from './events'
import { LifecycleState } from './types'

const logger = loggerService.withContext('Lifecycle')

interface ChannelOptions {
  /**
   * By default a handler gets only messages of the application's own pages. With false it checks the sender itself, to
   * reply in its own format or to serve other pages.
   */
  checkSender?: boolean
}

/**
 * Base class of all services of the main process. A service implements the hooks it needs and registers each resource
 * in the line that opens it; stopping the service releases them all.
 */
export abstract class BaseService {
  // Hard-private, so that derived classes are free to use these names.
  #state: LifecycleState = LifecycleState.Created
  #isReady = false
  #isActivated = false
  #lastActivation: Promise<void> = Promise.resolve()
  #owned: (Disposable | (() => void))[] = []

  get state(): LifecycleState {
    return this.#state
  }

  /** True once `onInit` has completed. Other services may call this one before. */
  get isReady(): boolean {
    return this.#isReady
  }

  get isActivated(): boolean {
    return this.#isActivated
  }

  get isPausable(): boolean {
    return Boolean(this.onPause && this.onResume)
  }

  get isActivatable(): boolean {
    return Boolean(this.onActivate && this.onDeactivate)
  }

  /** Makes the service usable: the services that depend on it start when this has completed. */
  protected onInit?(): void | Promise<void>
  /** Follow-up work of the start, with `isReady` already true. */
  protected onReady?(): void | Promise<void>
  /** Called when all services are running; the start doesn't wait for it. */
  protected onAllReady?(): void | Promise<void>
  protected onStop?(): void | Promise<void>
  protected onDestroy?(): void | Promise<void>
  protected onPause?(): void | Promise<void>
  protected onResume?(): void | Promise<void>
  protected onActivate?(): void | Promise<void>
  protected onDeactivate?(): void | Promise<void>

  // ---- for the service itself -------------------------------------------------------------------------

  /** Releases `resource` when the service stops; gives it back, so that one line opens and registers. */
  protected registerDisposable<T extends Disposable | (() => void)>(resource: T): T {
    this.#owned.push(resource)
    return resource
  }

  /** Calls `work` repeatedly. An error is logged and doesn't stop the interval. */
  protected registerInterval(work: () => unknown, milliseconds: number): Disposable {
    const timer = setInterval(async () => {
      try {
        await work()
      } catch (error) {
        logger.error(`Repeated work of '${this.constructor.name}' failed`, error)
      }
    }, milliseconds)
    return this.registerDisposable(toDisposable(() => clearInterval(timer)))
  }

  /** Answers requests of pages on a named channel; what the handler returns or throws is the reply. */
  protected ipcHandle(channel: string, handler: RequestHandler, options?: ChannelOptions): void {
    const checked: RequestHandler = (event, ...args) => {
      if (!isTrusted(event, channel)) throw new Error(`Rejected request from untrusted sender: ${channel}`)
      return handler(event, ...args)
    }
    this.registerDisposable(messages.handle(channel, options?.checkSender === false ? handler : checked))
  }

  /** Listens to one-way messages of pages on a named channel. */
  protected ipcOn(channel: string, listener: MessageListener, options?: ChannelOptions): void {
    const checked: MessageListener = (event, ...args) => {
      if (isTrusted(event, channel)) listener(event, ...args)
    }
    this.registerDisposable(messages.on(channel, options?.checkSender === false ? listener : checked))
  }

  /** Enters the activated state, for instance because a setting was switched on. */
  protected activate(): Promise<void> {
    return this.#changeActivation(true)
  }

  protected deactivate(): Promise<void> {
    return this.#changeActivation(false)
  }

  // ---- for the lifecycle manager ----------------------------------------------------------------------

  async _doInit(): Promise<void> {
    this.#state = LifecycleState.Initializing
    try {
      await this.onInit?.()
      this.#isReady = true
      this.#state = LifecycleState.Ready
      await this.onReady?.()
    } catch (error) {
      // A service that has never started is never stopped, so its resources are released now.
      this.#end(LifecycleState.Stopped)
      throw error
    }
  }

  async _doAllReady(): Promise<void> {
    await this.onAllReady?.()
  }

  async _doStop(): Promise<void> {
    this.#state = LifecycleState.Stopping
    try {
      // Otherwise a restarted service would count as activated, and never activate again.
      await this.#changeActivation(false)
    } catch (error) {
      logger.error(`Deactivating '${this.constructor.name}' for its stop failed`, error)
    }
    try {
      await this.onStop?.()
    } finally {
      this.#end(LifecycleState.Stopped)
    }
  }

  async _doDestroy(): Promise<void> {
    try {
      await this.onDestroy?.()
    } finally {
      this.#end(LifecycleState.Destroyed)
    }
  }

  /** Pauses the service. Returns false if it can't be paused now. */
  async _doPause(): Promise<boolean> {
    if (!this.isPausable || this.#state !== LifecycleState.Ready) return false
    return this.#pass(LifecycleState.Pausing, LifecycleState.Paused, () => this.onPause?.())
  }

  async _doResume(): Promise<boolean> {
    if (!this.isPausable || this.#state !== LifecycleState.Paused) return false
    return this.#pass(LifecycleState.Resuming, LifecycleState.Ready, () => this.onResume?.())
  }

  _doActivate(): Promise<void> {
    return this.#changeActivation(true)
  }

  _doDeactivate(): Promise<void> {
    return this.#changeActivation(false)
  }

  // ---- the working parts ------------------------------------------------------------------------------

  async #pass(by: LifecycleState, to: LifecycleState, hook: () => unknown): Promise<boolean> {
    const from = this.#state
    this.#state = by
    try {
      await hook()
      this.#state = to
      return true
    } catch (error) {
      this.#state = from
      throw error
    }
  }

  /** One change at a time: a switch flipped on and off again quickly must end up off. */
  #changeActivation(on: boolean): Promise<void> {
    const change = this.#lastActivation.then(async () => {
      if (this.#isActivated === on) return
      await (on ? this.onActivate?.() : this.onDeactivate?.())
      this.#isActivated = on
    })
    this.#lastActivation = change.catch(() => {}) // The caller gets the error from `change`.
    return change
  }

  #end(state: LifecycleState): void {
    this.#isReady = false
    this.#isActivated = false
    // Latest first, as later resources may use earlier ones.
    for (const resource of this.#owned.splice(0).reverse()) {
      try {
        if (typeof resource === 'function') resource()
        else resource.dispose()
      } catch (error) {
        logger.error(`'${this.constructor.name}' could not release a resource`, error)
      }
    }
    this.#state = state
  }
}

function isTrusted(event: MessageEvent, channel: string): boolean {
  if (validateSender(event)) return true
  logger.warn('Rejected message from untrusted sender', {
    channel,
    senderType: event.sender.kind,
    senderUrl: event.senderFrame?.url,
  })
  return false
}

import { randomUUID } from 'node:crypto'

import { createWindow, type AppWindow, type Page } from '@runtime'

import type { IpcEvent, IpcEvents } from '@shared/ipc'

import { application } from '../core/application'
import { DIAGNOSTICS_ENABLED } from '../core/diagnostics'
import {
  BaseService,
  type Disposable,
  Emitter,
  Injectable,
  Phase,
  Priority,
  ServicePhase,
} from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { isWebAddress, openWebsite } from '../desktop/openOutside'
import { bridgePath, loadPage } from './pages'
import { applyWindowBehavior, BehaviorController } from './windowBehavior'
import { keepInSight, peekBounds, persistNow, placeWindow, type SavedBounds } from './windowBounds'
import { mergeWindowOptions } from './windowOptions'
import {
  getWindowTypeMetadata,
  type WindowOptionSet,
  type WindowType,
  type WindowTypeMetadata,
} from './windowTypes'

const logger = loggerService.withContext('WindowManager')

export interface ManagedWindow {
  /** A random UUID; pages and services name the window by it. */
  id: string
  type: WindowType
  window: AppWindow
  metadata: WindowTypeMetadata
  createdAt: number
}

export interface OpenArguments {
  /** What the page asks for when it starts. */
  initData?: unknown
  /** Options beyond the type's own; they count when a window is created. */
  options?: WindowOptionSet
}

/**
 * Creates, tracks and closes every window. Others hold a window's id, or borrow the window until its end is
 * announced.
 */
@Injectable('WindowManager')
@ServicePhase(Phase.WhenReady)
@Priority(5)
export class WindowManager extends BaseService {
  private readonly windows = new Map<string, ManagedWindow>()
  private readonly initData = new Map<string, unknown>()
  private readonly created = new Emitter<ManagedWindow>()
  private readonly destroyed = new Emitter<ManagedWindow>()

  /** A new window, before its page starts to load. */
  readonly onWindowCreated = this.created.event
  /** A window that is gone and forgotten. */
  readonly onWindowDestroyed = this.destroyed.event
  /** Changes how a living window behaves. */
  readonly behavior = new BehaviorController((windowId) => this.windows.get(windowId))

  protected override onStop(): void {
    // A signal ends the program without closing its windows first.
    for (const { window, type } of this.windows.values()) saveBounds(window, type)
  }

  protected override onDestroy(): void {
    logger.info('Destroying, closing all windows...')
    this.initData.clear()
    for (const { window } of this.windows.values()) window.destroy()
    this.windows.clear()
    this.created.dispose()
    this.destroyed.dispose()
  }

  // ---- opening and closing ----------------------------------------------------------------------------

  /** The usual way to a window: brings the one window of a singleton type forward, else creates one. */
  open(type: WindowType, { initData, options }: OpenArguments = {}): string {
    const { lifecycle, showMode } = getWindowTypeMetadata(type)
    const existing = lifecycle === 'singleton' ? this.findByType(type) : undefined
    if (!existing) return this.create(type, { initData, options })
    this.reuse(existing.id, initData)
    if (showMode !== 'manual') {
      existing.window.show()
      existing.window.focus()
    }
    return existing.id
  }

  create(type: WindowType, { initData, options }: OpenArguments = {}): string {
    const started = performance.now()
    const metadata = getWindowTypeMetadata(type)
    const existing = metadata.lifecycle === 'singleton' && this.findByType(type)
    if (existing) throw new Error(`Singleton window of type '${type}' already exists (id: ${existing.id})`)

    const id = randomUUID()
    const merged = mergeWindowOptions(type, options)
    if (metadata.rememberBounds) placeWindow(type, merged)
    const window = createWindow({
      ...merged,
      show: merged.show ?? metadata.showMode === 'immediate',
      webPreferences: { bridge: bridgePath(metadata.bridgeScript), ...merged.webPreferences },
    })
    const managed = { id, type, window, metadata, createdAt: Date.now() }
    keepPageInside(window.page)
    this.listen(managed)
    if (metadata.rememberBounds) void keepInSight(window)
    if (DIAGNOSTICS_ENABLED) reportBuildTime(managed, started)

    this.windows.set(id, managed)
    this.created.fire(managed)
    applyWindowBehavior(window, metadata.behavior, id, this.behavior.getHideOnBlurOverride, merged)
    if (initData !== undefined) this.initData.set(id, initData)
    if (metadata.htmlPath) void loadPage(window.page, metadata.htmlPath, id)
    logger.debug('Window created', { windowId: id, type })
    return id
  }

  /** Gives a window that lives on a new task; its page hears of it. */
  reuse(windowId: string, initData: unknown): void {
    if (initData === undefined || !this.windows.has(windowId)) return
    this.initData.set(windowId, initData)
    this.sendEvent(windowId, 'window.reused', initData)
  }

  /** Ends a window without asking it; false for an unknown id. */
  close(windowId: string): boolean {
    const managed = this.windows.get(windowId)
    managed?.window.destroy()
    return managed !== undefined
  }

  // ---- looking up -------------------------------------------------------------------------------------

  getManagedWindow = (windowId: string): ManagedWindow | undefined => this.windows.get(windowId)
  getWindow = (windowId: string): AppWindow | undefined => this.windows.get(windowId)?.window
  getWindowType = (windowId: string): WindowType | undefined => this.windows.get(windowId)?.type

  getWindowsByType(type: WindowType): AppWindow[] {
    return [...this.windows.values()].filter((managed) => managed.type === type).map(({ window }) => window)
  }

  getWindowId(window: AppWindow): string | undefined {
    return this.find((managed) => managed.window === window)?.id
  }

  getWindowIdByWebContents(page: Page): string | undefined {
    return this.find(({ window }) => window.page === page)?.id
  }

  peekWindowBounds = (type: WindowType): SavedBounds | undefined => peekBounds(type)

  getInitData = (windowId: string): unknown => this.initData.get(windowId)
  clearInitData = (windowId: string): boolean => this.initData.delete(windowId)

  // ---- telling pages and services ---------------------------------------------------------------------

  /** Pushes a message to the pages of all windows. */
  broadcast(channel: string, ...values: unknown[]): void {
    for (const { window } of this.windows.values()) window.page.send(channel, ...values)
  }

  broadcastToType(type: WindowType, channel: string, ...values: unknown[]): void {
    for (const window of this.getWindowsByType(type)) window.page.send(channel, ...values)
  }

  onWindowCreatedByType(type: WindowType, listener: (managed: ManagedWindow) => void): Disposable {
    return this.onWindowCreated((managed) => managed.type === type && listener(managed))
  }

  onWindowDestroyedByType(type: WindowType, listener: (managed: ManagedWindow) => void): Disposable {
    return this.onWindowDestroyed((managed) => managed.type === type && listener(managed))
  }

  // ---- the working parts ------------------------------------------------------------------------------

  private find(test: (managed: ManagedWindow) => boolean): ManagedWindow | undefined {
    return [...this.windows.values()].find(test)
  }

  private findByType(type: WindowType): ManagedWindow | undefined {
    return this.find((managed) => managed.type === type && !managed.window.isDestroyed())
  }

  private sendEvent<Event extends IpcEvent>(windowId: string, event: Event, payload: IpcEvents[Event]): void {
    application.get('IpcApiService').send(windowId, event, payload)
  }

  private listen({ id, type, window, metadata }: ManagedWindow): void {
    window.on('maximize', () => this.sendEvent(id, 'window.maximized_changed', true))
    window.on('unmaximize', () => this.sendEvent(id, 'window.maximized_changed', false))
    window.on('enter-full-screen', () => this.sendEvent(id, 'window.fullscreen_changed', true))
    window.on('leave-full-screen', () => this.sendEvent(id, 'window.fullscreen_changed', false))
    window.on('close', () => saveBounds(window, type))
    window.on('closed', () => this.forget(id))
    if ((metadata.showMode ?? 'auto') === 'auto') window.once('ready-to-show', () => window.show())
  }

  private forget(windowId: string): void {
    const managed = this.windows.get(windowId)
    if (!managed) return
    managed.window.removeAllListeners()
    this.windows.delete(windowId)
    this.initData.delete(windowId)
    this.behavior.clearForWindow(windowId)
    this.destroyed.fire(managed)
    logger.debug('Window closed', { windowId, type: managed.type })
  }
}

/** Web addresses belong to the user's browser: no page of ours opens a window for them or leaves for them. */
function keepPageInside(page: Page): void {
  page.setWindowOpenHandler(({ url }) => {
    if (isWebAddress(url)) openInBrowser(url)
    return 'deny'
  })
  page.on('will-navigate', (request) => {
    const from = page.getURL()
    if (!from || !isWebAddress(request.url) || new URL(request.url).origin === new URL(from).origin) return
    request.prevent()
    openInBrowser(request.url)
  })
}

function openInBrowser(url: string): void {
  openWebsite(url).catch((error: unknown) => logger.warn('Could not open the system browser', error))
}

function saveBounds(window: AppWindow, type: WindowType): void {
  if (getWindowTypeMetadata(type).rememberBounds) persistNow(window, type)
}

function reportBuildTime({ type, window }: ManagedWindow, started: number): void {
  const elapsed = () => `${(performance.now() - started).toFixed(1)}ms`
  logger.info(`[Diagnostics/window] ${type} sync-build ${elapsed()}`)
  window.once('ready-to-show', () => logger.info(`[Diagnostics/window] ${type} ready-to-show +${elapsed()}`))
}

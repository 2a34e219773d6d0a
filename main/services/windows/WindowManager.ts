import { randomUUID } from 'node:crypto'

import { createWindow, type AppWindow, type Page } from '@runtime'

import type { IpcEvent, IpcEvents } from '@shared/ipc'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { isWebAddress } from '@shared/utils/externalUrl'

import { application } from '../../core/application'
import { DIAGNOSTICS_ENABLED } from '../../core/diagnostics'
import {
  BaseService,
  type Disposable,
  Emitter,
  Injectable,
  Phase,
  Priority,
  ServicePhase,
} from '../../core/lifecycle'
import { isAppRendererUrl } from '../../core/ipc/sender'
import { loggerService } from '../../core/logger'
import type { SavedBounds } from '../../data/CacheService'
import { openWebsite } from '../desktop/openOutside'
import { bridgePath, loadPage } from './pages'
import { applyWindowBehavior, BehaviorController } from './windowBehavior'
import { keepInSight, peekBounds, persistNow, placeAgain, placeWindow } from './windowBounds'
import { mergeWindowOptions, windowColors } from './windowOptions'
import { WindowPools } from './windowPools'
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

interface OpenArguments {
  /** What the page asks for when it starts. */
  initData?: unknown
  /** Options beyond the type's own; they count when a window is created or taken from a pool. */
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
  /** Windows whose page is up: it listens, and then asks what it is for. */
  private readonly askedForInitData = new Set<string>()
  private readonly pools = new WindowPools({
    createHidden: (type) => this.build(type, {}, true),
    destroy: (windowId) => this.destroy(windowId),
  })
  private readonly rememberBoundsOverride = new Map<WindowType, boolean>()
  private readonly created = new Emitter<ManagedWindow>()
  private readonly destroyed = new Emitter<ManagedWindow>()
  private readonly pageReady = new Emitter<ManagedWindow>()

  /** A new window, before its page starts to load. */
  readonly onWindowCreated = this.created.event
  /** A window that is gone and forgotten. */
  readonly onWindowDestroyed = this.destroyed.event
  /** The page of a window is up and listens; again after each reload. */
  readonly onPageReady = this.pageReady.event
  /** Changes how a living window behaves. */
  readonly behavior = new BehaviorController((windowId) => this.windows.get(windowId))

  protected override onInit(): void {
    this.ipcHandle(IpcChannel.Shell_OpenExternal, (_event, url: string) => openWebsite(url))
  }

  protected override onAllReady(): void {
    this.pools.warmUp()
  }

  protected override onStop(): void {
    // A signal ends the program without closing its windows first.
    for (const managed of this.windows.values()) this.saveBounds(managed)
  }

  protected override onDestroy(): void {
    logger.info('Destroying, closing all windows...')
    this.initData.clear()
    this.pools.dispose()
    for (const { window } of this.windows.values()) window.destroy()
    this.windows.clear()
    this.created.dispose()
    this.destroyed.dispose()
    this.pageReady.dispose()
  }

  // ---- opening and closing ----------------------------------------------------------------------------

  /** The usual way to a window: brings back one that lives, where the type allows it, else creates one. */
  open(type: WindowType, openArguments: OpenArguments = {}): string {
    const pool = this.pools.get(type)
    const existing = pool?.take() ?? this.findSingleton(type)?.id
    if (existing) this.bringBack(existing, openArguments)
    const id = existing ?? this.create(type, openArguments)
    pool?.refill()
    return id
  }

  create(type: WindowType, openArguments: OpenArguments = {}): string {
    const existing = this.findSingleton(type)
    if (existing) throw new Error(`Singleton window of type '${type}' already exists (id: ${existing.id})`)
    const id = this.build(type, openArguments)
    this.pools.get(type)?.add(id)
    return id
  }

  /** Gives a window that lives on a new task; its page hears of it. */
  reuse(windowId: string, initData: unknown): void {
    if (initData === undefined || !this.windows.has(windowId)) return
    this.initData.set(windowId, initData)
    this.sendEvent(windowId, 'window.reused', initData)
  }

  /** Ends a window without asking it, or keeps it for the next time; false for an unknown id. */
  close(windowId: string): boolean {
    const managed = this.windows.get(windowId)
    if (!managed) return false
    const isKept = managed.metadata.lifecycle === 'pooled' && this.keep(managed)
    if (!isKept) managed.window.destroy()
    return true
  }

  /** Ends a window whatever its type. */
  destroy(windowId: string): void {
    this.windows.get(windowId)?.window.destroy()
  }

  /** Ends the idle windows of a type and keeps none until `resumePool`; answers how many have ended. */
  suspendPool = (type: WindowType): number => this.pools.suspend(type)
  resumePool = (type: WindowType): void => this.pools.resume(type)

  /** Whether the window of a singleton type reopens where it was, in place of what its type says. */
  setRememberBounds(type: WindowType, enabled: boolean): void {
    this.rememberBoundsOverride.set(type, enabled)
  }

  // ---- looking up -------------------------------------------------------------------------------------

  getManagedWindow = (windowId: string): ManagedWindow | undefined => this.windows.get(windowId)
  getWindow = (windowId: string): AppWindow | undefined => this.windows.get(windowId)?.window
  getWindowType = (windowId: string): WindowType | undefined => this.windows.get(windowId)?.type

  getWindowsByType(type: WindowType): AppWindow[] {
    return [...this.windows.values()].filter((managed) => managed.type === type).map(({ window }) => window)
  }

  /** Whether the user looks at one of them. */
  isInUse(): boolean {
    return this.find(({ window }) => window.isFocused()) !== undefined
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
  hasAskedForInitData = (windowId: string): boolean => this.askedForInitData.has(windowId)

  /** For the page itself. */
  answerInitData(windowId: string): unknown {
    const managed = this.windows.get(windowId)
    if (managed && !this.askedForInitData.has(windowId)) {
      this.askedForInitData.add(windowId)
      // Whoever has waited for it must not change the answer.
      setImmediate(() => this.pageReady.fire(managed))
    }
    return this.getInitData(windowId)
  }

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

  private findSingleton(type: WindowType): ManagedWindow | undefined {
    if (getWindowTypeMetadata(type).lifecycle !== 'singleton') return undefined
    return this.find((managed) => managed.type === type && !managed.window.isDestroyed())
  }

  private build(type: WindowType, { initData, options }: OpenArguments, isHidden = false): string {
    const started = performance.now()
    const metadata = getWindowTypeMetadata(type)
    const showMode = isHidden ? 'manual' : (metadata.showMode ?? 'auto')
    const id = randomUUID()
    const merged = mergeWindowOptions(type, options)
    if (this.remembersBounds(type)) placeWindow(type, merged)
    const window = createWindow({
      ...(metadata.htmlPath && windowColors()),
      ...merged,
      show: merged.show ?? showMode === 'immediate',
      webPreferences: { bridge: bridgePath(metadata.bridgeScript), ...merged.webPreferences },
    })
    const managed = { id, type, window, metadata, createdAt: Date.now() }
    keepPageInside(window.page)
    this.listen(managed)
    if (showMode === 'auto') window.once('ready-to-show', () => this.isIdle(managed) || window.show())
    if (this.remembersBounds(type)) void keepInSight(window)
    if (DIAGNOSTICS_ENABLED) reportBuildTime(managed, started)

    this.windows.set(id, managed)
    this.created.fire(managed)
    applyWindowBehavior(window, metadata.behavior, id, this.behavior.getHideOnBlurOverride, merged)
    if (initData !== undefined) this.initData.set(id, initData)
    if (metadata.htmlPath) void loadPage(window.page, metadata.htmlPath, id)
    logger.debug('Window created', { windowId: id, type })
    return id
  }

  private bringBack(windowId: string, { initData, options }: OpenArguments): void {
    const { type, window, metadata } = this.windows.get(windowId)!
    if (metadata.lifecycle === 'pooled') placeAgain(window, mergeWindowOptions(type, options))
    this.reuse(windowId, initData)
    if (metadata.showMode === 'manual') return
    window.show()
    window.focus()
  }

  private isIdle = ({ id, type }: ManagedWindow): boolean => this.pools.get(type)?.isIdle(id) ?? false

  /** Hides a window that is closing when it can be used again. */
  private keep({ id, type, window, metadata }: ManagedWindow): boolean {
    if (!this.pools.get(type)?.release(id)) return false
    window.hide()
    if (metadata.lifecycle === 'pooled') {
      this.initData.delete(id)
      this.behavior.clearForWindow(id)
    }
    return true
  }

  private remembersBounds(type: WindowType): boolean {
    const { lifecycle, rememberBounds = false } = getWindowTypeMetadata(type)
    return lifecycle === 'singleton' && (this.rememberBoundsOverride.get(type) ?? rememberBounds)
  }

  private saveBounds({ window, type }: ManagedWindow): void {
    if (this.remembersBounds(type)) persistNow(window, type)
  }

  private sendEvent<Event extends IpcEvent>(windowId: string, event: Event, payload: IpcEvents[Event]): void {
    // The first window comes back maximized before there are pages to hear of it; they ask when they load.
    application.getReady('IpcApiService')?.send(windowId, event, payload)
  }

  private listen(managed: ManagedWindow): void {
    const { id, type, window } = managed
    window.on('maximize', () => this.sendEvent(id, 'window.maximized_changed', true))
    window.on('unmaximize', () => this.sendEvent(id, 'window.maximized_changed', false))
    window.on('hide', () => this.sendEvent(id, 'window.hidden', undefined))
    window.on('enter-full-screen', () => this.sendEvent(id, 'window.fullscreen_changed', true))
    window.on('leave-full-screen', () => this.sendEvent(id, 'window.fullscreen_changed', false))
    window.page.on('did-navigate', () => this.askedForInitData.delete(id))
    window.page.on('crashed', () => this.pools.get(type)?.reject(id))
    window.on('close', (request) => {
      this.saveBounds(managed)
      if (!application.isQuitting && this.keep(managed)) request.prevent()
    })
    window.on('closed', () => this.forget(id))
  }

  private forget(windowId: string): void {
    const managed = this.windows.get(windowId)
    if (!managed) return
    managed.window.removeAllListeners()
    this.windows.delete(windowId)
    this.initData.delete(windowId)
    this.askedForInitData.delete(windowId)
    this.behavior.clearForWindow(windowId)
    this.pools.forget(managed.type, windowId)
    this.destroyed.fire(managed)
    logger.debug('Window closed', { windowId, type: managed.type })
  }
}

/**
 * Web addresses belong to the user's browser: no page of ours opens a window for them or leaves for them. Nor does one
 * of ours take the place of another, or an empty one where a link leads nowhere.
 */
function keepPageInside(page: Page): void {
  page.setWindowOpenHandler(({ url }) => {
    if (isWebAddress(url)) openInBrowser(url)
    return 'deny'
  })
  page.on('will-navigate', (request) => {
    const from = page.getURL()
    if (!from || withoutHash(request.url) === withoutHash(from)) return // The page loads anew.
    if (isAppRendererUrl(request.url)) return request.prevent()
    if (!isWebAddress(request.url) || new URL(request.url).origin === new URL(from).origin) return
    request.prevent()
    openInBrowser(request.url)
  })
}

const withoutHash = (url: string): string => url.replace(/#.*$/s, '')

function openInBrowser(url: string): void {
  openWebsite(url).catch((error: unknown) => logger.warn('Could not open the system browser', error))
}

function reportBuildTime({ type, window }: ManagedWindow, started: number): void {
  const elapsed = () => `${(performance.now() - started).toFixed(1)}ms`
  logger.info(`[Diagnostics/window] ${type} sync-build ${elapsed()}`)
  window.once('ready-to-show', () => logger.info(`[Diagnostics/window] ${type} ready-to-show +${elapsed()}`))
}

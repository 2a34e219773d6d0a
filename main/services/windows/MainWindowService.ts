import path from 'node:path'

import { app, type AppWindow, type CloseRequest, type Page } from '@runtime'
import { isWaylandSession } from '@runtime/desktop/x11'

import { findDictionary } from '@shared/data/preference/dictionaries'
import { isAccountPage } from '@shared/data/provider'
import { IpcChannel } from '@shared/ipc/IpcChannel'

import { application } from '../../core/application'
import { endFailedStart } from '../../core/failedStart'
import { isPathInside } from '../../core/fs'
import { isOnTrial } from '../../core/installation/trial'
import {
  BaseService,
  DependsOn,
  type Disposable,
  Emitter,
  ErrorHandling,
  Injectable,
  Phase,
  ServicePhase,
} from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { isLinux } from '../../core/platform'
import { openLocalPath } from '../desktop/openOutside'
import { replaceDevtoolsFont } from './devtoolsFont'
import { offerNewPage } from './offerNewPage'
import { guardForeignPage, guardOwnPage, openOrRefuse } from './pageGuards'
import { WindowType } from './windowTypes'
import { keepZoom } from './zoom'

const logger = loggerService.withContext('MainWindowService')

/** A page that crashes again within this time would only go on crashing. */
const CRASH_LOOP_MS = 60_000
const STORED_FILE = 'http://file/'

/** Owns the main window: opens it, brings it forward from anywhere and decides what closing it means. */
@Injectable('MainWindowService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['WindowManager', 'PreferenceService', 'CacheService', 'ThemeService'])
// Without its window nobody would see that the program runs.
@ErrorHandling('fail-fast')
export class MainWindowService extends BaseService {
  private readonly windowManager = application.get('WindowManager')
  private readonly preferences = application.get('PreferenceService')
  private readonly cache = application.get('CacheService')
  private readonly created = new Emitter<AppWindow>()
  private mainWindow: AppWindow | undefined
  private mustStay = false
  private isHiding = false
  private hasOpened = false
  /** Until then the window is only opening, and comes forward by itself. */
  private hasHadFocus = false
  private lastCrash = -Infinity

  protected override onInit(): void {
    this.registerDisposable(
      this.windowManager.onWindowCreatedByType(WindowType.Main, ({ window }) => this.setUp(window)),
    )
    this.registerDisposable(
      this.windowManager.onWindowDestroyedByType(WindowType.Main, () => this.forgetWindow()),
    )
    this.registerDisposable(
      this.preferences.subscribeMultipleChanges(
        ['app.spell_check.enabled', 'app.spell_check.languages'],
        () => this.setSpellCheck(),
      ),
    )
    this.registerDisposable(keepZoom())
    // The page takes the note back when it has begun elsewhere; until then it holds over restarts, too.
    if (this.cache.getPersist('window.has_failed')) this.cache.setShared('ui.tabs.has_failed', true)
    this.registerDisposable(
      this.cache.subscribeShared('ui.tabs.has_failed', (hasFailed = false) =>
        this.cache.setPersist('window.has_failed', hasFailed),
      ),
    )
    this.ipcOn(IpcChannel.App_QuoteToMain, (_event, text: string) => this.quoteToMainWindow(text))
  }

  protected override onReady(): void {
    // Here and not when all services are up: the browser opens the window while they start.
    // After an update its first page shows that it works.
    const isHidden =
      this.preferences.get('app.tray.enabled') && this.preferences.get('app.tray.on_launch') && !isOnTrial()
    // Where a hidden window could not come back, the first one opens when it is wanted.
    if (!isHidden || !isWaylandSession()) this.openMainWindow(undefined, !isHidden)
  }

  protected override onDestroy(): void {
    this.created.dispose()
  }

  // ---- bringing it forward ----------------------------------------------------------------------------

  openMainWindow(initData?: unknown, show = true): void {
    // Except on X11, a window that waits hidden for its page flickers: the browser shows every new one at once.
    this.windowManager.open(WindowType.Main, { initData, options: { show } })
  }

  /** Brings the main window forward, creating it when there is none. */
  showMainWindow(initData?: unknown): void {
    const window = this.livingWindow()
    if (!window) return this.openMainWindow(initData)
    if (window.isMinimized()) window.restore()
    else if (isLinux && this.hasHadFocus && window.isVisible() && !window.isFocused()) reappear(window)
    else showOnThisWorkspace(window)
    this.windowManager.reuse(this.windowManager.getWindowId(window)!, initData)
  }

  /** Hides the window when the user is in it, else brings it forward. */
  toggleMainWindow(): void {
    const window = this.livingWindow()
    if (!window?.isVisible()) return this.showMainWindow()
    if (window.isFullScreen()) return
    if (window.isFocused()) this.hide(window)
    else window.focus()
  }

  private hide(window: AppWindow): void {
    if (!isWaylandSession()) return window.hide()
    this.isHiding = true
    window.close()
    this.isHiding = false
  }

  /** For when nothing else is left that could bring it back. */
  showWhenHidden(): void {
    if (!this.livingWindow()?.isVisible()) this.showMainWindow()
  }

  /** Shows the window and puts a piece of text into its composer as a quote. */
  quoteToMainWindow(text: string): void {
    this.showMainWindow()
    const send = () => this.livingWindow()?.page.send(IpcChannel.App_QuoteToMain, text)
    const id = this.windowManager.getWindowId(this.mainWindow!)!
    if (this.windowManager.hasAskedForInitData(id)) return void setTimeout(send, 100)
    // The window may have been made for this, and its page doesn't listen yet.
    const ready = this.windowManager.onPageReady((managed) => {
      if (managed.id !== id) return
      ready.dispose()
      send()
    })
  }

  /** Also calls the listener at once when a main window already lives. */
  onMainWindowCreated(listener: (window: AppWindow) => void): Disposable {
    const window = this.livingWindow()
    if (window) {
      try {
        listener(window)
      } catch (error) {
        logger.error('Failed to replay main window listener', error)
      }
    }
    return this.created.event(listener)
  }

  // ---- a new main window ------------------------------------------------------------------------------

  private setUp(window: AppWindow): void {
    this.mainWindow = window
    this.mustStay = false
    this.hasHadFocus = false
    window.once('focus', () => (this.hasHadFocus = true))
    if (!this.hasOpened) this.watchFirst(window)
    if (this.windowManager.peekWindowBounds(WindowType.Main)?.isMaximized) window.maximize()
    window.on('close', (request) => this.handleClose(window, request))
    window.page.on('crashed', (details) => this.handleCrash(window, details))
    window.page.on('unresponsive', () => void this.handleHang(window))
    window.page.on('responsive', () => this.cache.deleteShared('ui.tabs.has_failed'))
    guardLinks(window.page)
    replaceDevtoolsFont(window)
    this.setSpellCheck()
    this.created.fire(window)
  }

  /** Nobody would know that the program runs, and no window could say so. */
  private watchFirst(window: AppWindow): void {
    window.once('ready-to-show', () => (this.hasOpened = true))
    window.once('not-opened', () => {
      window.removeAllListeners() // Its end is not the person's wish.
      void endFailedStart(new Error('The browser opened no window'), false)
    })
  }

  /** The browser takes it up when it starts next. */
  private setSpellCheck(): void {
    try {
      const chosen = this.preferences.get('app.spell_check.languages')
      // Browsers on Linux often have no other language than English, and would check everything by that.
      const own = isLinux ? findDictionary(app.getLocale()) : undefined
      const languages = chosen.length === 0 && own ? [own] : chosen
      app.setSpellCheck(this.preferences.get('app.spell_check.enabled'), languages)
    } catch (error) {
      logger.error('Failed to set spell check languages:', error)
    }
  }

  /** On macOS too: the browser's icon in the dock would neither bring the window back nor end the program. */
  private handleClose(window: AppWindow, request: CloseRequest): void {
    const hides = this.isHiding || (this.preferences.get('app.tray.on_close') && hasTray())
    if (!application.isQuitting && hides) {
      // One that fills the screen would leave it black on some desktops, and Wayland gives none back: it closes, and
      // a new one comes in its place.
      if (window.isFullScreen() || isWaylandSession()) return
      request.prevent()
      window.hide()
      return
    }
    if (!application.isQuitting) application.quit()
    if (application.isQuitting) return
    // Unfinished work has refused the quit; without its window the program would be out of reach.
    this.mustStay = true
    request.prevent()
  }

  private forgetWindow(): void {
    this.mainWindow = undefined
    // The browser doesn't always ask before it closes a window.
    if (this.mustStay && !application.isQuitting) this.openMainWindow()
  }

  private handleCrash(window: AppWindow, details: { reason: string; exitCode?: number }): void {
    logger.error(`Renderer process crashed with: ${JSON.stringify(details)}`)
    const now = Date.now()
    const isLoop = now - this.lastCrash <= CRASH_LOOP_MS
    this.lastCrash = now
    this.cache.setShared('ui.tabs.has_failed', true)
    if (!isLoop) {
      // The browser would take the next keys for its own: Ctrl+N opened a window of it.
      if (window.isFocused()) window.page.once('did-finish-load', () => window.focus())
      return window.page.reload()
    }
    this.cache.flushPersist()
    application.forceExit(1)
  }

  private async handleHang(window: AppWindow): Promise<void> {
    this.cache.setShared('ui.tabs.has_failed', true)
    if (!(await offerNewPage(window))) return
    // Nothing would reach the page itself, not even the order to load again.
    this.mustStay = true
    window.destroy()
  }

  private livingWindow(): AppWindow | undefined {
    return this.mainWindow?.isDestroyed() ? undefined : this.mainWindow
  }
}

/** Only behind an icon that is really there may the window hide. */
const hasTray = () => application.getReady('TrayService')?.isShown ?? false

/** Some Linux desktops don't raise a window that asks for the focus, but they raise one that appears. */
function reappear(window: AppWindow): void {
  window.hide()
  setImmediate(() => {
    if (window.isDestroyed()) return
    window.show()
    window.focus()
  })
}

/** macOS would otherwise switch to the workspace on which the window was last seen. */
function showOnThisWorkspace(window: AppWindow): void {
  if (!isLinux) window.setVisibleOnAllWorkspaces(true)
  if (window.isFullScreen() && !window.isVisible()) window.setFullScreen(false)
  window.show()
  window.focus()
  if (!isLinux) window.setVisibleOnAllWorkspaces(false)
}

function guardLinks(page: Page): void {
  guardOwnPage(page)
  page.setWindowOpenHandler(({ url, isDialog }) => {
    if (isDialog && isAccountPage(url)) return 'allow'
    if (url.startsWith(STORED_FILE)) void openStoredFile(url)
    else openOrRefuse(url)
    return 'deny'
  })
  page.on('window-opened', (child) => guardForeignPage(child.page))
}

/** Old messages name stored files by addresses such as "http://file/<name>". */
async function openStoredFile(url: string): Promise<void> {
  try {
    const name = decodeURIComponent(new URL(url).pathname.slice(1))
    const folder = application.getPath('feature.files.data')
    const file = path.resolve(folder, name)
    if (!name) logger.warn('Blocked empty file name in http://file/ URL')
    else if (file === folder || !isPathInside(file, folder)) {
      logger.warn(`Blocked path traversal attempt: ${name}`)
    } else await openLocalPath(file)
  } catch (error) {
    logger.error('Failed to open file:', error)
  }
}

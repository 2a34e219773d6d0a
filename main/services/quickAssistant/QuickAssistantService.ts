import { type AppWindow, displays } from '@runtime'
import { isX11Session } from '@runtime/desktop/x11'

import type { HandlersOf } from '@shared/ipc/define'
import type { quickAssistantRoutes } from '@shared/ipc/quickAssistant'

import { application } from '../../core/application'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { callingWindow } from '../windows/callingWindow'
import { guardOwnPage } from '../windows/pageGuards'
import { centre } from '../windows/windowBounds'
import type { ManagedWindow } from '../windows/WindowManager'
import { mergeWindowOptions } from '../windows/windowOptions'
import { WindowType } from '../windows/windowTypes'

const logger = loggerService.withContext('QuickAssistantService')

/**
 * A small window that answers a question from anywhere and goes again. While the feature is on, one waits hidden, to
 * be there at once. Only X11 really hides windows: elsewhere each is made anew, and closes in place of hiding.
 */
@Injectable('QuickAssistantService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['WindowManager', 'MainWindowService', 'PreferenceService', 'CommandService'])
export class QuickAssistantService extends BaseService {
  private readonly windowManager = application.get('WindowManager')
  private readonly preferences = application.get('PreferenceService')
  private windowId: string | undefined
  private isPinned = false
  /** The main window has come first. */
  private mayPrepare = false

  protected override onInit(): void {
    const toggle = () => this.toggleQuickAssistant()
    this.registerDisposable(
      application.get('CommandService').registerHandler('quick_assistant.toggle', toggle),
    )
    this.registerDisposable(
      application.get('MainWindowService').onMainWindowCreated((main) => {
        main.on('show', () => this.closeQuickAssistant())
        main.on('restore', () => this.closeQuickAssistant())
      }),
    )
    this.registerDisposable(
      this.windowManager.onWindowCreatedByType(WindowType.QuickAssistant, (managed) => this.setUp(managed)),
    )
    this.registerDisposable(
      this.windowManager.onPageReady(({ id, type, window }) => {
        // One that was shown while it was loading has not heard of it.
        if (type === WindowType.QuickAssistant && window.isVisible()) tellPage(id)
        if (type !== WindowType.Main || this.mayPrepare) return
        this.mayPrepare = true
        this.prepare()
      }),
    )
    this.registerDisposable(
      this.preferences.subscribeChange('feature.quick_assistant.enabled', () => this.followPreference()),
    )
  }

  protected override onReady(): Promise<void> {
    return this.followPreference()
  }

  protected override onActivate(): void {}

  protected override onDeactivate(): void {
    if (this.windowId) this.windowManager.destroy(this.windowId)
  }

  toggleQuickAssistant(): Promise<void> | void {
    return this.window?.isVisible() ? this.closeQuickAssistant() : this.showQuickAssistant()
  }

  async showQuickAssistant(): Promise<void> {
    if (!this.isActivated) return
    const pointer = await displays.getPointer()
    const window = this.window ?? this.createWindow()
    if (pointer) moveToDisplay(window, pointer)
    window.show()
  }

  closeQuickAssistant(): void {
    const { window } = this
    if (!window?.isVisible()) return
    if (isX11Session()) window.hide()
    else this.windowManager.destroy(this.windowId!)
  }

  /** A pinned window stays when another one gets the focus. */
  setPinQuickAssistant(isPinned: boolean): void {
    this.isPinned = isPinned
  }

  // ---- the window ---------------------------------------------------------------------------------------

  private get window(): AppWindow | undefined {
    return this.windowId === undefined ? undefined : this.windowManager.getWindow(this.windowId)
  }

  private async followPreference(): Promise<void> {
    try {
      if (!this.preferences.get('feature.quick_assistant.enabled')) return await this.deactivate()
      await this.activate()
      this.prepare()
    } catch (error) {
      logger.error('Could not switch the quick assistant', error)
    }
  }

  private prepare(): void {
    if (this.mayPrepare && this.isActivated && isX11Session() && !this.window) this.createWindow()
  }

  private createWindow(): AppWindow {
    const size = mergeWindowOptions(WindowType.QuickAssistant)
    const place = centre(size, displays.getPrimary().bounds)
    const options = { ...place, show: !isX11Session() }
    this.windowId = this.windowManager.create(WindowType.QuickAssistant, { options })
    return this.window!
  }

  private setUp({ id, window }: ManagedWindow): void {
    window.on('show', () => tellPage(id))
    window.on('blur', () => this.isPinned || this.closeQuickAssistant())
    window.on('close', (request) => {
      if (application.isQuitting || !isX11Session()) return
      request.prevent()
      window.hide()
    })
    window.on('closed', () => {
      this.windowId = undefined
      this.isPinned = false
    })
    window.page.on('crashed', () => window.destroy())
    guardOwnPage(window.page)
  }
}

const tellPage = (windowId: string): void =>
  application.get('IpcApiService').send(windowId, 'quick_assistant.shown', undefined)

/** In the middle of the display on which the person works; where it is there already, it stays. */
function moveToDisplay(window: AppWindow, pointer: { x: number; y: number }): void {
  const { x, y, width, height } = window.getNormalBounds()
  const display = displays.getMatching({ ...pointer, width: 0, height: 0 })
  if (display.id === displays.getMatching({ x, y, width: 0, height: 0 }).id) return
  window.setBounds(centre({ width, height }, display.bounds))
}

export const quickAssistantHandlers: HandlersOf<typeof quickAssistantRoutes> = {
  'quick_assistant.close': () => application.get('QuickAssistantService').closeQuickAssistant(),
  'quick_assistant.set_pinned': (isPinned, context) => {
    if (callingWindow(context).type !== WindowType.QuickAssistant) return
    application.get('QuickAssistantService').setPinQuickAssistant(isPinned)
  },
}

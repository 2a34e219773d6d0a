import { randomUUID } from 'node:crypto'

import { type AppWindow, displays } from '@runtime'
import {
  canWatchSelections,
  type KeyName,
  type Point,
  type SelectedText,
  type SelectionWatch,
  watchSelections,
} from '@runtime/desktop/selection'

import { type SelectionActionItem, SelectionTriggerMode } from '@shared/data/preference'
import { SEARCH_ENGINES, searchEngineOf } from '@shared/data/selection/searchEngines'
import type { SelectionActionInitData } from '@shared/ipc/selection'

import { application } from '../core/application'
import { createLatestReconciler } from '../core/latestReconciler'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { openWebsite } from '../services/desktop/openOutside'
import { ACTION_WINDOW_HEIGHT, ACTION_WINDOW_WIDTH, WindowType } from '../services/windows/windowTypes'
import type { ManagedWindow } from '../services/windows/WindowManager'
import { ControlHold } from './ControlHold'
import { placeAtToolbar, placeInMiddle } from './placement'
import { isWatched } from './programs'
import { isInside, Toolbar } from './Toolbar'

const logger = loggerService.withContext('SelectionService')

/** The main window comes first. */
const START_MS = 2000
const ENABLED = 'feature.selection.enabled'
/** No search engine reads more. */
const LONGEST_SEARCH = 1000
const REMEMBERS_SIZE = 'feature.selection.remember_win_size'
const DEFAULT_SIZE = { width: ACTION_WINDOW_WIDTH, height: ACTION_WINDOW_HEIGHT }

/**
 * Offers to do something with text that is selected in any program. It only looks on: the other program keeps the
 * keyboard, and the clipboard its content.
 */
@Injectable('SelectionService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['PreferenceService', 'WindowManager', 'MainWindowService', 'CommandService', 'IpcApiService'])
export class SelectionService extends BaseService {
  private readonly preferences = application.get('PreferenceService')
  private readonly windows = application.get('WindowManager')
  private readonly toolbar = new Toolbar(() => this.listen())
  private readonly control = new ControlHold(() => this.capture(true))
  private watch: SelectionWatch | undefined
  private selectedText = ''
  private actionSize = DEFAULT_SIZE
  /** The window that Escape closes until the person goes on with something else. */
  private fresh: AppWindow | undefined

  private readonly reconciler = createLatestReconciler<boolean>({
    name: 'selection',
    getSnapshot: () => this.preferences.get(ENABLED),
    isSettled: (isWanted) => isWanted === this.isActivated,
    apply: (isWanted) => (isWanted ? this.activate() : this.deactivate()),
    onError: (error) => logger.error('Selected text can not be watched', error),
  })

  protected override onInit(): void {
    this.registerDisposable(this.preferences.subscribeChange(ENABLED, () => this.reconciler.request()))
    this.windows.suspendPool(WindowType.SelectionAction)
    if (!canWatchSelections()) return
    const commands = application.get('CommandService')
    this.registerDisposable(commands.registerHandler('selection.toggle', () => this.toggleEnabled()))
    this.registerDisposable(
      commands.registerHandler('selection.capture_text', () => this.processSelectTextByShortcut()),
    )
    const type = WindowType.SelectionAction
    this.registerDisposable(this.windows.onWindowCreatedByType(type, (managed) => this.follow(managed)))
    this.registerDisposable(this.windows.onWindowDestroyedByType(type, ({ window }) => this.leave(window)))
    this.registerDisposable(
      this.preferences.subscribeChange('feature.selection.trigger_mode', () => this.listen()),
    )
    this.registerDisposable(
      this.preferences.subscribeChange(REMEMBERS_SIZE, () => (this.actionSize = DEFAULT_SIZE)),
    )
  }

  protected override onAllReady(): void {
    const timer = setTimeout(() => this.reconciler.request(), START_MS)
    this.registerDisposable(() => clearTimeout(timer))
  }

  protected override async onActivate(): Promise<void> {
    try {
      if (!canWatchSelections())
        throw new Error('This desktop lets no program read what is selected in another')
      this.watch = await watchSelections({
        onSelected: (selected) => this.offer(selected),
        onPress: (point) => this.press(point),
        onWheel: () => this.interrupt(),
        onKeyDown: (key) => this.keyDown(key),
        onKeyUp: this.control.cancel,
        onClose: () => {
          logger.warn('The desktop tells no longer of selected text')
          void this.deactivate()
        },
      })
      // One window comes after the other, and this one is needed first.
      this.toolbar.open()
      this.windows.resumePool(WindowType.SelectionAction)
      this.listen()
    } catch (error) {
      this.onDeactivate()
      // The switch says what is.
      await this.preferences.set(ENABLED, false)
      throw error
    }
  }

  protected override onDeactivate(): void {
    this.control.cancel()
    this.watch?.close()
    this.watch = undefined
    this.fresh = undefined
    this.selectedText = ''
    this.toolbar.close()
    this.windows.suspendPool(WindowType.SelectionAction)
  }

  // ---- for commands and pages ---------------------------------------------------------------------------

  toggleEnabled = (): Promise<void> => this.preferences.set(ENABLED, !this.preferences.get(ENABLED))

  processSelectTextByShortcut = (): Promise<void> => this.capture(false)

  getSelectedText = (): string => this.selectedText

  /** Whatever was selected is nobody's business any more: it may have been a password. */
  hideToolbar = (): void => {
    this.toolbar.hide()
    this.selectedText = ''
  }

  resizeToolbar: Toolbar['resize'] = (size) => this.toolbar.resize(size)

  async processAction(actionId: string): Promise<void> {
    const actionItem = this.preferences
      .get('feature.selection.action_items')
      .find(({ id }) => id === actionId)
    const { selectedText } = this
    if (!actionItem || !selectedText) return
    if (actionItem.isBuiltIn && actionItem.id === 'search') {
      await openWebsite(
        SEARCH_ENGINES[searchEngineOf(actionItem.searchEngine)].address +
          encodeURIComponent(selectedText.trim().slice(0, LONGEST_SEARCH)),
      )
    } else if (actionItem.isBuiltIn && actionItem.id === 'quote') {
      application.get('MainWindowService').quoteToMainWindow(selectedText)
    } else {
      this.openAction(actionItem, selectedText)
    }
    this.hideToolbar()
  }

  // ---- what the person does -----------------------------------------------------------------------------

  private async capture(needsControl: boolean): Promise<void> {
    try {
      const { watch } = this
      if (!watch || (needsControl && !(await watch.isControlAlone()))) return
      const selected = await watch.read()
      if (selected) this.offer(selected)
    } catch (error) {
      logger.warn('Could not read the selected text', error)
    }
  }

  private offer(selected: SelectedText): void {
    const [triggerMode, filterMode, filterList] = [
      this.preferences.get('feature.selection.trigger_mode'),
      this.preferences.get('feature.selection.filter_mode'),
      this.preferences.get('feature.selection.filter_list'),
    ]
    if (!isWatched(selected.programName, { triggerMode, filterMode, filterList })) return
    this.selectedText = selected.text
    this.toolbar.show(selected)
  }

  private press(point: Point): void {
    if (this.toolbar.isVisible && this.toolbar.contains(point)) return
    if (this.fresh && isInside(point, this.fresh.getBounds())) return
    this.interrupt()
  }

  private keyDown(key: KeyName): void {
    const { fresh } = this
    this.interrupt()
    if (key === 'Escape') fresh?.close()
    if (this.preferences.get('feature.selection.trigger_mode') !== SelectionTriggerMode.Ctrlkey) return
    this.control.press(key)
    this.listen()
  }

  /** The person goes on with something else. */
  private interrupt(): void {
    this.control.cancel()
    this.hideToolbar()
    this.setFresh(undefined)
  }
  /** Escape belongs to a window that has just come, and then again to the program in front. */
  private setFresh(window: AppWindow | undefined): void {
    if (window === this.fresh) return
    this.fresh = window
    this.watch?.holdEscape(window !== undefined)
    this.listen()
  }

  private listen(): void {
    const mode = this.preferences.get('feature.selection.trigger_mode')
    const isShown = this.toolbar.isVisible || this.fresh !== undefined
    this.watch?.listen({
      selections: mode === SelectionTriggerMode.Selected,
      pointer: isShown || this.control.isPending,
      keys: isShown || mode === SelectionTriggerMode.Ctrlkey,
    })
  }

  // ---- windows for actions ------------------------------------------------------------------------------

  private openAction(actionItem: SelectionActionItem, selectedText: string): void {
    const toolbar = this.toolbar.bounds!
    const { workArea } = displays.getMatching(toolbar)
    const options = this.preferences.get('feature.selection.follow_toolbar')
      ? placeAtToolbar(toolbar, this.actionSize, workArea)
      : placeInMiddle(this.actionSize, workArea)
    const initData: SelectionActionInitData = { runId: randomUUID(), actionItem, selectedText }
    const id = this.windows.open(WindowType.SelectionAction, { initData, options })
    const window = this.windows.getWindow(id)!
    const show = () => {
      window.showInactive()
      this.setFresh(window)
    }
    if (this.windows.hasAskedForInitData(id)) return show()
    const ready = this.windows.onPageReady((managed) => {
      if (managed.id !== id) return
      ready.dispose()
      show()
    })
  }

  /** A pinned window stays beside other work, and so leaves Escape to it. */
  pinActionWindow({ id, type, window }: ManagedWindow, on: boolean): boolean {
    if (type !== WindowType.SelectionAction) return false
    this.leave(window)
    return this.windows.behavior.setAlwaysOnTop(id, on)
  }

  private follow({ id, window }: ManagedWindow): void {
    window.on('hide', () => {
      this.leave(window)
      this.windows.behavior.setAlwaysOnTop(id, false)
    })
    window.on('resize', () => {
      if (!window.isVisible() || !this.preferences.get(REMEMBERS_SIZE)) return
      const { width, height } = window.getBounds()
      this.actionSize = { width, height }
    })
  }

  private leave(window: AppWindow): void {
    if (window === this.fresh) this.setFresh(undefined)
  }
}

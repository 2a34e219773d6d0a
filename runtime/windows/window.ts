import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises'

import { GoneError, reportUnlessGone } from '../browser/devtools'
import type { WindowBounds } from '../browser/protocol'
import { displays } from '../desktop/displays'
import { isWaylandSession, isX11Session } from '../desktop/x11/index'
import { Emitter } from '../emitter'
import type { PageState } from '../server/client'
import type { AppWindow, Rectangle, WindowEvents, WindowOptions } from '../types'
import type { Desk, NativeWindow } from './desk'
import { BrowserPage, type Target } from './page'

type Mode = WindowBounds['windowState']

/** Moving by the frame comes in many small steps; a window too small is widened once they have ended. */
const SETTLED_MS = 300
/** The window manager answers an order a little later than the browser. */
const REFRESH_MS = 100
/** How often to look at a window whose page doesn't tell of it. */
const WATCH_MS = 1_000
const END_PATIENCE_MS = 1_500
const DEFAULT_SIZE = { width: 1000, height: 700 }

/** What a window tells on its way from one mode to another. */
const LEAVING: Partial<Record<Mode, Exclude<keyof WindowEvents, 'close'>>> = {
  minimized: 'restore',
  maximized: 'unmaximize',
  fullscreen: 'leave-full-screen',
}
const ENTERING: Partial<Record<Mode, Exclude<keyof WindowEvents, 'close'>>> = {
  minimized: 'minimize',
  maximized: 'maximize',
  fullscreen: 'enter-full-screen',
}

/**
 * A window of the browser. Its state answers at once and already counts in all orders; the orders themselves are
 * carried out one after the other. What the user does by the window's frame is learned from the page and read
 * back from the browser.
 */
export class BrowserWindow implements AppWindow {
  private static lastId = 0
  readonly id = ++BrowserWindow.lastId
  readonly page: BrowserPage
  private readonly events = new Emitter<WindowEvents>()
  private readonly gone = Promise.withResolvers<void>()
  private target: Target | null = null
  private native: NativeWindow | null = null
  private orders: Promise<void> = Promise.resolve()
  private pendingOrders = 0

  /** What was ordered last; the order itself may still wait. */
  private visible: boolean
  private isOffScreen = false
  /** Whether it has a place of its own; else the window manager finds a good one. */
  private isPlaced: boolean
  private focused = false
  private pageHasFocus = false
  /** Without a desktop every page believes that it has the focus; pages without a bridge say nothing. */
  private readonly tellsOfFocus: boolean
  private mode: Mode = 'normal'
  private modeBeforeMinimized: Mode = 'normal'
  private bounds: Rectangle
  private normalBounds: Rectangle
  /** Gives the window its shape, if it has one of its own. */
  private cut: ((native: NativeWindow) => Promise<void>) | undefined
  private ending: Promise<void> | undefined
  private isReleased = false
  private destroyed = false
  private settling: NodeJS.Timeout | undefined
  private watching: NodeJS.Timeout | undefined

  /** `target` is there already when a page has opened the window. */
  constructor(
    private readonly desk: Desk,
    private readonly options: WindowOptions,
    target?: Target,
  ) {
    const { x = 0, y = 0, width = DEFAULT_SIZE.width, height = DEFAULT_SIZE.height } = options
    this.bounds = this.normalBounds = { x, y, width, height }
    this.visible = options.show ?? true
    this.isPlaced = options.x !== undefined
    this.tellsOfFocus = !desk.headless && Boolean(options.webPreferences?.bridge)
    this.page = new BrowserPage(
      desk,
      {
        isForeign: options.isForeign ?? false,
        onState: (state) => this.learn(state),
        onPaint: () => this.ready(),
        mayClose: () => this.mayUserClose(),
        chooseFiles: (endings, isMultiple) => desk.chooseFiles(endings, isMultiple, this),
        end: () => this.end(),
      },
      options.webPreferences ?? {},
    )
    if (target) this.take(target, true)
    else this.order('opening a window', () => this.open())
    if (!options.webPreferences?.bridge) {
      this.watching = setInterval(() => this.refresh(), WATCH_MS).unref()
    }
  }

  on: AppWindow['on'] = (event, listener) => this.events.on(event, listener)
  once: AppWindow['once'] = (event, listener) => this.events.once(event, listener)
  removeAllListeners = (): void => this.events.removeAll()

  isDestroyed = (): boolean => this.destroyed
  isVisible = (): boolean => this.visible
  isFocused = (): boolean => this.focused
  isMinimized = (): boolean => this.mode === 'minimized'
  isMaximized = (): boolean => this.mode === 'maximized'
  isFullScreen = (): boolean => this.mode === 'fullscreen'
  getBounds = (): Rectangle => ({ ...this.bounds })
  getNormalBounds = (): Rectangle => ({ ...this.normalBounds })

  // ---- showing ------------------------------------------------------------------------------------------

  show = (): void => this.appear(true)
  showInactive = (): void => this.appear(false)

  hide(): void {
    if (!this.visible) return
    this.visible = false
    this.isPlaced = true
    this.emit('hide')
    this.setFocused(false)
    this.order('hiding a window', () => this.conceal())
  }

  focus(): void {
    if (!this.tellsOfFocus) this.setFocused(true)
    if (this.desk.headless) return
    this.order('focusing a window', async () => {
      if (this.native) await this.native.x11.focus(this.native.id)
      await this.page.command('Page.bringToFront')
    })
  }

  private appear(takesFocus: boolean): void {
    if (!this.visible) {
      this.visible = true
      this.emit('show')
      this.order('showing a window', async () => {
        const { native, isPlaced } = this
        if (native) await native.x11.show(native.id, { focus: takesFocus, isPlaced })
        this.isOffScreen = false
        // What was ordered while the window was hidden, or the way back from where it hid.
        if (!this.desk.headless) await this.changeMode(this.mode)
      })
    }
    if (takesFocus) this.focus()
  }

  /** Where a window can't be taken off the screen it is made small, unless it could not come back. */
  private async conceal(): Promise<void> {
    if (this.visible) return // It was shown again meanwhile.
    if (this.native) {
      this.isOffScreen = true
      await this.native.x11.hide(this.native.id)
    } else if (!this.desk.headless && !isWaylandSession()) {
      await this.enter('minimized')
    }
  }

  // ---- size and place -----------------------------------------------------------------------------------

  minimize = (): void => this.setMode('minimized')
  maximize = (): void => this.setMode('maximized')

  restore(): void {
    if (this.mode === 'minimized') this.setMode(this.modeBeforeMinimized)
    else this.setMode('normal')
  }

  unmaximize(): void {
    if (this.mode === 'maximized') this.setMode('normal')
  }

  setFullScreen(on: boolean): void {
    if (on !== this.isFullScreen()) this.setMode(on ? 'fullscreen' : 'normal')
  }

  setBounds(bounds: Partial<Rectangle>): void {
    this.setMode('normal')
    const next = { ...this.normalBounds, ...bounds }
    this.noteBounds(next)
    this.normalBounds = next
    this.isPlaced = true
    this.order('placing a window', () => this.place(next))
  }

  private setMode(mode: Mode): void {
    if (mode === this.mode) return
    this.order(`making a window ${mode}`, () => this.changeMode(mode))
    this.noteMode(mode)
  }

  private async changeMode(mode: Mode): Promise<void> {
    if (this.isOffScreen) return // The window manager knows nothing of it; `appear` makes up for it.
    const now = (await this.read()).bounds.windowState
    if (now === mode) return
    // The browser goes from one special mode to another only by way of the normal one.
    if (now !== 'normal' && mode !== 'normal') await this.enter('normal')
    await this.enter(mode)
  }

  private async enter(windowState: Mode): Promise<void> {
    const { windowId } = await this.read()
    await this.desk.devtools.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    // The window manager takes its time, and may refuse.
    for (let attempt = 0; attempt < 20; attempt++) {
      if ((await this.read()).bounds.windowState === windowState) return
      await delay(25)
    }
  }

  private async place({ x, y, width, height }: Partial<Rectangle>): Promise<void> {
    const { windowId } = await this.read()
    await this.desk.devtools.send('Browser.setWindowBounds', {
      windowId,
      bounds: { left: x, top: y, width, height },
    })
  }

  private read() {
    if (!this.target) throw new GoneError('The window never opened')
    return this.desk.devtools.send('Browser.getWindowForTarget', { targetId: this.target.targetId })
  }

  // ---- what only some desktops can ----------------------------------------------------------------------

  setAlwaysOnTop = (on: boolean): boolean => this.tellDesktop((x11, id) => x11.setAbove(id, on))
  setVisibleOnAllWorkspaces = (on: boolean): boolean =>
    this.tellDesktop((x11, id) => x11.setOnAllWorkspaces(id, on))
  setShape(part: Rectangle, radius: number): void {
    this.cut = async ({ x11, id }) => {
      const { scaleFactor } = displays.getPrimary()
      const inPixels = (value: number) => Math.round(value * scaleFactor)
      const { x, y, width, height } = part
      const box = { x: inPixels(x), y: inPixels(y), width: inPixels(width), height: inPixels(height) }
      await x11.setShape(id, box, inPixels(radius))
    }
    this.tellDesktop((x11, id) => this.cut!({ x11, id }))
  }
  setFocusable = (on: boolean): void => void this.tellDesktop((x11, id) => x11.setFocusable(id, on))

  private tellDesktop(action: (x11: NativeWindow['x11'], id: number) => Promise<void>): boolean {
    if (this.desk.headless || !isX11Session()) return false
    this.order('changing a window', async () => {
      if (this.native) await action(this.native.x11, this.native.id)
    })
    return true
  }

  setEnabled = (on: boolean): void => this.page.setEnabled(on)

  setTitle(title: string): void {
    const expression = `document.title = ${JSON.stringify(title)}`
    this.order('naming a window', () => this.page.command('Runtime.evaluate', { expression }))
  }

  // ---- the end ------------------------------------------------------------------------------------------

  close(): void {
    if (!this.destroyed && !this.ending && this.mayClose()) void this.end()
  }

  destroy(): void {
    if (this.destroyed) return
    this.vanish()
    if (this.target) this.desk.dismiss(this.target)
  }

  /** Asks like the close button, and tells when the window is gone or whether it stays. */
  async tryClose(): Promise<boolean> {
    if (!this.destroyed && !this.ending && !this.mayClose()) return false
    await this.end()
    return true
  }

  /** The browser has closed the window, or has never opened it: whoever was not asked hears of it now. */
  leave(): void {
    if (!this.destroyed && !this.ending && !this.isReleased) this.mayClose()
    this.vanish()
  }

  /** Nothing is left of the window. */
  vanish(): void {
    if (this.destroyed) return
    this.destroyed = true
    this.visible = this.focused = false
    clearTimeout(this.settling)
    clearInterval(this.watching)
    this.page.destroy()
    this.desk.forget(this, this.target)
    this.emit('closed')
    this.gone.resolve()
  }

  /** Who has just moved the window and closes it now wants to find it there again. */
  private async mayUserClose(): Promise<boolean> {
    try {
      const { left, top, width, height, windowState } = (await this.read()).bounds
      if (windowState !== this.mode) this.noteMode(windowState)
      if (windowState === 'normal') this.bounds = this.normalBounds = { x: left, y: top, width, height }
    } catch (error) {
      reportUnlessGone(error, 'looking at a window')
    }
    return this.destroyed || this.ending !== undefined || this.mayClose()
  }

  private mayClose(): boolean {
    let refused = false
    this.events.emit('close', { prevent: () => (refused = true) })
    this.isReleased = !refused
    return this.isReleased
  }

  private end(): Promise<void> {
    return (this.ending ??= this.closeInGoodOrder())
  }

  private async closeInGoodOrder(): Promise<void> {
    if (!this.target || this.destroyed) return this.destroy()
    // A page that hangs gets no more than a moment.
    const patience = delay(END_PATIENCE_MS, undefined, { ref: false })
    await Promise.race([this.page.end(), this.gone.promise, patience])
    this.desk.dismiss(this.target)
    await Promise.race([this.gone.promise, patience])
    this.destroy()
  }

  // ---- between the window and the browser ---------------------------------------------------------------

  private async open(): Promise<void> {
    await nextTurn() // The first address usually follows in the same breath.
    const { x, y, width, height } = this.normalBounds
    // The window manager finds a good place for a window that names none.
    const place = this.options.x === undefined ? { width, height } : { x, y, width, height }
    const native = await this.openInBrowser(place)
    this.native = native
    // The browser shows the address until the page has told its title.
    if (native && this.options.title) await native.x11.setTitle(native.id, this.options.title)
    if (!this.desk.headless) await this.place(place)
    if (this.options.useContentSize) {
      const { windowId } = await this.read()
      await this.desk.devtools.send('Browser.setContentsSize', { windowId, width, height })
    }
    if (native) await this.dress(native)
    if (native) await this.conceal()
  }

  private async openInBrowser(bounds: Partial<Rectangle>): Promise<NativeWindow | null> {
    try {
      const url = this.page.firstAddress()
      return await this.desk.open({
        url,
        bounds,
        isHidden: !this.visible,
        ground: toPixel(this.options.backgroundColor),
        take: (target) => this.take(target, this.options.isForeign),
      })
    } catch (error) {
      // Whoever waits for the window must not wait for ever. Without its browser there is nothing to decide.
      if (error instanceof GoneError) this.vanish()
      else {
        this.emit('not-opened')
        this.leave()
      }
      throw error
    }
  }

  private async dress({ x11, id }: NativeWindow): Promise<void> {
    const { alwaysOnTop, skipTaskbar, focusable, frame, parent } = this.options
    if (frame === false) await x11.setFrame(id, false)
    if (alwaysOnTop) await x11.setAbove(id, true)
    if (parent instanceof BrowserWindow && parent.native) await x11.setModal(id, parent.native.id)
    if (skipTaskbar) await x11.setSkipTaskbar(id, true)
    if (focusable === false) await x11.setFocusable(id, false)
  }

  private take(target: Target, isChild = false): void {
    if (this.destroyed) return this.desk.dismiss(target) // It came too late.
    this.target = target
    this.desk.register(target, this)
    this.page.attach(target, isChild)
    const color = parseColor(this.options.backgroundColor)
    if (color) {
      this.page
        .command('Emulation.setDefaultBackgroundColorOverride', { color })
        .catch((error) => reportUnlessGone(error, 'colouring a window'))
    }
  }

  private ready(): void {
    const { title } = this.options
    if (title) {
      const expression = `document.title ||= ${JSON.stringify(title)}`
      this.order('naming a window', () => this.page.command('Runtime.evaluate', { expression }))
    }
    this.emit('ready-to-show')
    // Without X11 a window that starts hidden is made small only now: most are shown at this moment.
    if (!this.visible && !this.native) this.order('hiding a window', () => this.conceal())
  }

  /** The page has noticed something about its window. */
  private learn({ focused }: PageState): void {
    this.pageHasFocus = focused
    this.refresh()
  }

  private refresh(): void {
    if (this.pendingOrders > 0 || this.destroyed || !this.visible) return
    this.read().then(
      ({ bounds: { left, top, width, height, windowState } }) => {
        if (this.pendingOrders > 0 || this.destroyed) return
        if (windowState !== this.mode) this.noteMode(windowState)
        // A hidden page believes that it still has the focus.
        const isHidden = !this.visible || windowState === 'minimized'
        if (this.tellsOfFocus) this.setFocused(this.pageHasFocus && !isHidden)
        // The browser takes every shape back when its window is shown or changes its size.
        if (this.native) this.cut?.(this.native).catch((error) => reportUnlessGone(error, 'shaping a window'))
        if (windowState === 'minimized') return
        // Where windows glide to their place, or grow before they count as maximized, this was only the way there.
        if (this.noteBounds({ x: left, y: top, width, height })) {
          setTimeout(() => this.refresh(), SETTLED_MS).unref()
        } else if (windowState === 'normal') {
          this.normalBounds = this.bounds
        }
      },
      (error) => reportUnlessGone(error, 'looking at a window'),
    )
  }

  private noteMode(next: Mode): void {
    const before = this.mode
    this.mode = next
    if (next === 'minimized') {
      this.modeBeforeMinimized = before
      return this.emit('minimize')
    }
    const from = before === 'minimized' ? this.modeBeforeMinimized : before
    if (before === 'minimized') {
      this.emit('restore')
      // The browser forgets to give the keyboard back to the page.
      this.order('focusing a window', () => this.page.command('Page.bringToFront'))
    }
    if (from === next) return
    if (LEAVING[from]) this.emit(LEAVING[from])
    if (ENTERING[next]) this.emit(ENTERING[next])
  }

  private noteBounds(next: Rectangle): boolean {
    const before = this.bounds
    const isResized = next.width !== before.width || next.height !== before.height
    const isMoved = next.x !== before.x || next.y !== before.y
    this.bounds = next
    if (isResized) this.emit('resize')
    if (isMoved) this.emit('move')
    this.keepLarge()
    return isResized || isMoved
  }

  private keepLarge(): void {
    const { minWidth = 0, minHeight = 0 } = this.options
    const { width, height } = this.bounds
    clearTimeout(this.settling)
    if (this.mode !== 'normal' || (width >= minWidth && height >= minHeight)) return
    this.settling = setTimeout(
      () => this.setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) }),
      SETTLED_MS,
    )
  }

  setFocused(focused: boolean): void {
    if (focused === this.focused) return
    this.focused = focused
    this.emit(focused ? 'focus' : 'blur')
    if (focused) this.desk.noteFocus(this)
  }

  private emit(event: Exclude<keyof WindowEvents, 'close'>): void {
    this.events.emit(event, undefined)
  }

  private order(doing: string, action: () => Promise<unknown>): void {
    this.pendingOrders += 1
    this.orders = this.orders.then(async () => {
      try {
        if (!this.destroyed) await action()
      } catch (error) {
        reportUnlessGone(error, doing)
      }
      this.pendingOrders -= 1
      if (this.pendingOrders === 0) setTimeout(() => this.refresh(), REFRESH_MS).unref()
    })
  }
}

/** Undefined for a colour that one can see through. */
const toPixel = (color = ''): number | undefined =>
  /^#[\da-f]{6}$/i.test(color) ? Number.parseInt(`ff${color.slice(1)}`, 16) : undefined

/** "#RRGGBB", with or without the two digits of the opacity. */
function parseColor(color = ''): { r: number; g: number; b: number; a: number } | null {
  const [, r, g, b, a = 'ff'] = /^#(..)(..)(..)(..)?$/.exec(color) ?? []
  if (!r || !g || !b) return null
  const value = (digits: string) => Number.parseInt(digits, 16)
  return { r: value(r), g: value(g), b: value(b), a: value(a) / 255 }
}

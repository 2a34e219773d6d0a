import type {
  AppWindow,
  MessageEvent,
  Page,
  PageEvents,
  Rectangle,
  WindowEvents,
  WindowOptions,
} from '@runtime'
import { Emitter } from '@runtime/emitter'

/**
 * A window without a browser, for unit tests: it keeps its state, remembers what was sent to its page and lets
 * the test raise events as the user or the browser would. With `testApp` all windows are such.
 */
export class FakeWindow implements AppWindow {
  private static lastId = 0
  readonly id = ++FakeWindow.lastId
  readonly events = new Emitter<WindowEvents>()
  readonly page = new FakePage()
  private state = { visible: false, focused: false, minimized: false, maximized: false, fullScreen: false }
  private bounds: Rectangle
  private destroyed = false

  constructor(readonly options: WindowOptions = {}) {
    const { x = 0, y = 0, width = 800, height = 600 } = options
    this.bounds = { x, y, width, height }
    this.state.visible = options.show ?? true
  }

  on: AppWindow['on'] = (event, listener) => this.events.on(event, listener)
  once: AppWindow['once'] = (event, listener) => this.events.once(event, listener)
  removeAllListeners = () => this.events.removeAll()

  isDestroyed = () => this.destroyed
  isVisible = () => this.state.visible
  isFocused = () => this.state.focused
  isMinimized = () => this.state.minimized
  isMaximized = () => this.state.maximized
  isFullScreen = () => this.state.fullScreen

  show = () => this.change({ visible: true, focused: true }, 'show')
  showInactive = () => this.change({ visible: true }, 'show')
  hide = () => this.change({ visible: false, focused: false }, 'hide')
  focus = () => this.change({ focused: true }, 'focus')
  blur = () => this.change({ focused: false }, 'blur')
  minimize = () => this.change({ minimized: true, focused: false }, 'minimize')
  restore = () => this.change({ minimized: false, focused: true }, 'restore')
  maximize = () => this.change({ maximized: true }, 'maximize')
  unmaximize = () => this.change({ maximized: false }, 'unmaximize')
  setFullScreen = (on: boolean) =>
    this.change({ fullScreen: on }, on ? 'enter-full-screen' : 'leave-full-screen')

  getBounds = () => this.bounds
  getNormalBounds = () => this.bounds
  setBounds(bounds: Partial<Rectangle>): void {
    this.bounds = { ...this.bounds, ...bounds }
  }

  setTitle(): void {}
  setEnabled(): void {}
  alwaysOnTop: unknown[] = []
  setAlwaysOnTop = (...wish: unknown[]) => {
    this.alwaysOnTop = wish
    return true
  }
  setVisibleOnAllWorkspaces = () => true
  setFocusable(): void {}
  setShape(): void {}

  close(): void {
    let refused = false
    this.events.emit('close', { prevent: () => (refused = true) })
    if (!refused) this.destroy()
  }

  destroy(): void {
    if (this.destroyed) return
    this.destroyed = true
    this.events.emit('closed', undefined)
  }

  private change(state: Partial<FakeWindow['state']>, event: Exclude<keyof WindowEvents, 'close'>): void {
    Object.assign(this.state, state)
    this.events.emit(event, undefined)
  }
}

export const fakeWindow = (options?: WindowOptions): FakeWindow => new FakeWindow(options)

class FakePage implements Page {
  private static lastId = 0
  readonly id = ++FakePage.lastId
  kind: Page['kind'] = 'window'
  url = ''
  /** Channel and values of every message to the page. */
  readonly sent: unknown[][] = []
  readonly events = new Emitter<PageEvents>()
  reloads = 0
  /** Answers as the page's `window.open` would be answered. */
  openWindow = ({ url, isDialog = false }: { url: string; isDialog?: boolean }) =>
    this.decideWindow({ url, isDialog })
  private decideWindow: Parameters<Page['setWindowOpenHandler']>[0] = () => 'deny'

  on: Page['on'] = (event, listener) => this.events.on(event, listener)
  once: Page['once'] = (event, listener) => this.events.once(event, listener)
  isDestroyed = () => false
  getURL = () => this.url
  loadFile = async (path: string) => void (this.url = `file://${path}`)
  loadURL = async (url: string) => void (this.url = url)
  reload(): void {
    this.reloads++
  }
  send = (...message: unknown[]) => void this.sent.push(message)
  setWindowOpenHandler: Page['setWindowOpenHandler'] = (handler) => (this.decideWindow = handler)
  addGuest = () => Promise.reject(new Error('A fake page shows no guests'))
  addSite = () => Promise.reject(new Error('A fake page shows no sites'))
  executeScript = () => Promise.reject(new Error('A fake page runs no scripts'))
  collectCallStack = async () => ''
  toggleDevTools(): void {}
  paste(): void {}

  /** The page asks to go elsewhere; answers whether it may. */
  navigate(url: string): boolean {
    let refused = false
    this.events.emit('will-navigate', { url, prevent: () => (refused = true) })
    return !refused
  }

  /** A message as it arrives from this page's own top frame. */
  messageEvent(frame: MessageEvent['senderFrame'] = { url: this.url, parent: null }): MessageEvent {
    return { sender: this, senderFrame: frame }
  }
}

/**
 * The face of the desktop runtime. The application programs against these types; the modules beside this
 * file fill them for an installed Chromium-based browser. Everything here is synchronous to call: a window
 * takes its orders at once, keeps them in order and carries them out as fast as the browser answers.
 */
import type { Socket } from 'node:net'

import type { TabBrowser, TabBrowserOptions } from './tabs/types'

/** Ends a subscription; calling it twice does no harm. */
export type Unsubscribe = () => void

export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

export interface Display {
  id: string
  bounds: Rectangle
  /** The bounds without task bars and docks. */
  workArea: Rectangle
  scaleFactor: number
  isPrimary: boolean
}

// ---- the running program ------------------------------------------------------------------------------

export interface RuntimeOptions {
  name: string
  version: string
  /** True for a built and installed program, false when it runs from the sources. */
  isPackaged: boolean
  /** Folder of the built pages; `file:` addresses below it are the application's own pages. */
  pagesRoot: string
  /** Where the browser keeps its profile; a sub-folder of the user-data folder. */
  browserProfile: string
  /** Windows stay invisible and need no display; tests and other tools use it. */
  headless: boolean
  /** Opens a DevTools port beside the private pipe (0 picks a free one). */
  debugPort?: number
  /** Address of the development server that serves live pages. */
  devServer?: string
  /** What bridges may know of this process's environment; they find it as `pageTransport.environment`. */
  environment?: Record<string, string | undefined>
  /** Lets `Page.collectCallStack` see where a page hangs; all pages run somewhat slower for it. */
  traceHangs?: boolean
}

interface QuitRequest {
  prevent(): void
}

export interface AppEvents {
  /** A quit was asked for; `prevent` refuses it. */
  'before-quit': QuitRequest
  /** The quit was allowed and all windows are closed; `prevent` leaves the exit to the listener. */
  'will-quit': QuitRequest
  /** Another start of the program on the same user data; it has ended itself and left its arguments. */
  'second-instance': { argv: string[]; workingDirectory: string }
  /** The browser has crashed or was killed, and all windows with it: the program ends next. */
  'browser-lost': undefined
  'page-created': Page
  /** A page has saved a file in the user's folder for downloads; this is its path. */
  downloaded: string
  /** The user has zoomed by the browser's own means. */
  'zoom-changed': number
}

export type SystemPath =
  | 'home'
  | 'appData'
  | 'userData'
  | 'sessionData'
  | 'temp'
  | 'logs'
  | 'downloads'
  | 'documents'
  | 'pictures'
  | 'desktop'
  | 'exe'

export interface RuntimeApp {
  readonly name: string
  readonly version: string
  readonly isPackaged: boolean
  readonly isReady: boolean
  /** Starts browser and server. `whenReady` resolves when the first window may open. */
  start(options: RuntimeOptions): Promise<void>
  whenReady(): Promise<void>
  on<E extends keyof AppEvents>(event: E, listener: (value: AppEvents[E]) => void): Unsubscribe
  /** Usable before `start`. */
  getPath(name: SystemPath): string
  setPath(name: SystemPath, path: string): void
  /** The system's language, such as "en-US". */
  getLocale(): string
  /** Browser switches; only before `start`. */
  appendSwitch(name: string, value?: string): void
  disableHardwareAcceleration(): void
  /**
   * Whether the browser checks what is typed, and in which languages, such as "en-US"; none: in its own. It gets
   * the dictionaries from its maker. Only after `start`, and counts from the next one on.
   */
  setSpellCheck(on: boolean, languages?: readonly string[]): void
  /** Zooms all pages of the application; 1 is their own size. Counts for later starts too. */
  setZoomFactor(factor: number): void
  /** Of the browser that shows the windows: what it has fetched and compiled, or the cookies of sites in pages. */
  clearBrowserData(kind: 'cache' | 'cookies'): Promise<void>
  /** Adds an unpacked extension to the browser that shows the windows, and answers its id. Some browsers refuse. */
  loadExtension(folder: string): Promise<string>
  /** Starts another browser, with tabs and a storage of its own. */
  openTabBrowser(options: TabBrowserOptions): Promise<TabBrowser>
  /**
   * Takes the lock that lies in the given user-data folder. False: another instance holds it, has been
   * handed this start's arguments, and this process should end.
   */
  requestSingleInstanceLock(userData: string): Promise<boolean>
  /** Closes all windows at the end of the program; a page that hangs can hold it up for a moment only. */
  closeWindows(): Promise<void>
  /**
   * Resolves when what windows said right before their end has arrived, which may be after "closed" and "will-quit", and
   * when everything that pages have asked for is done.
   */
  whenHeard(): Promise<void>
  /** Asks politely: "before-quit", closing all windows, "will-quit", then the exit. */
  quit(): void
  /** Ends browser and process at once. */
  exit(code: number): never
  /** Starts the program anew once this process has ended; the caller ends it. */
  relaunch(options?: { execPath?: string; args?: string[] }): void
}

// ---- windows and pages --------------------------------------------------------------------------------

export interface PagePreferences {
  /**
   * Path of the built bridge script that the page gets before its own scripts; absent: none. What it finds
   * there is `PageTransport` in server/client.ts.
   */
  bridge?: string
  /** A storage partition, for hosts whose windows can have one; here a `TabBrowser` has. */
  partition?: string
}

/**
 * An installed browser gives its application windows the system's frame, whatever its own settings say; only on X11
 * can `frame: false` take it away. The icon is that of the page.
 */
export interface WindowOptions extends Partial<Rectangle> {
  title?: string
  minWidth?: number
  minHeight?: number
  useContentSize?: boolean
  /**
   * Visible from the start; default true, and best for a window that is to appear anyway: hiding and showing it
   * again costs time and may flicker.
   */
  show?: boolean
  frame?: boolean
  focusable?: boolean
  skipTaskbar?: boolean
  alwaysOnTop?: boolean
  /** Waits for this window, which is a dialog of it. Only X11 lets us say so. */
  parent?: AppWindow
  backgroundColor?: string
  webPreferences?: PagePreferences
  /** Shows a foreign site. There is no address bar, so the title names the host. */
  isForeign?: boolean
}

export interface CloseRequest {
  /** Keeps the window, unless the browser has closed it already: it doesn't ask while a page is only starting. */
  prevent(): void
}

export interface WindowEvents {
  /** The page has painted for the first time. */
  'ready-to-show': undefined
  show: undefined
  hide: undefined
  focus: undefined
  blur: undefined
  minimize: undefined
  restore: undefined
  maximize: undefined
  unmaximize: undefined
  'enter-full-screen': undefined
  'leave-full-screen': undefined
  resize: undefined
  move: undefined
  /** The browser has opened none. What closes it follows. */
  'not-opened': undefined
  /** The user or `close()` asks for the end. */
  close: CloseRequest
  /** The window is gone; nothing but `isDestroyed` may be asked any more. */
  closed: undefined
}

export interface AppWindow {
  readonly id: number
  readonly page: Page
  on<E extends keyof WindowEvents>(event: E, listener: (value: WindowEvents[E]) => void): Unsubscribe
  once<E extends keyof WindowEvents>(event: E, listener: (value: WindowEvents[E]) => void): Unsubscribe
  removeAllListeners(): void
  isDestroyed(): boolean
  show(): void
  /** Shows without taking the focus. */
  showInactive(): void
  hide(): void
  focus(): void
  isVisible(): boolean
  isFocused(): boolean
  minimize(): void
  restore(): void
  isMinimized(): boolean
  maximize(): void
  unmaximize(): void
  isMaximized(): boolean
  setFullScreen(on: boolean): void
  isFullScreen(): boolean
  getBounds(): Rectangle
  /** The bounds that `unmaximize` and leaving full screen return to. */
  getNormalBounds(): Rectangle
  setBounds(bounds: Partial<Rectangle>): void
  setTitle(title: string): void
  /** False: its page takes neither clicks nor keys. */
  setEnabled(on: boolean): void
  /** False where the desktop can't (Wayland, macOS, Windows without a helper). */
  setAlwaysOnTop(on: boolean, level?: string, relativeLevel?: number): boolean
  setVisibleOnAllWorkspaces(on: boolean, options?: Record<string, unknown>): boolean
  setFocusable(on: boolean): void
  /** Leaves only this part of the window to be seen, with round corners. Elsewhere than on X11 all of it stays. */
  setShape(part: Rectangle, radius: number): void
  /** Like the close button: listeners may refuse. */
  close(): void
  /** Without asking anybody. */
  destroy(): void
}

interface NavigationRequest {
  url: string
  prevent(): void
}

export interface WindowRequest {
  url: string
  /** A script asks for a window of a certain size, to talk with it: a link never does. */
  isDialog: boolean
}

export interface PageEvents {
  'will-navigate': NavigationRequest
  'did-navigate': { url: string }
  'did-navigate-in-page': { url: string }
  'did-finish-load': undefined
  'did-fail-load': { url: string; error: string }
  'window-opened': AppWindow
  /** The page's process ended by itself. */
  crashed: { reason: string; exitCode?: number }
  unresponsive: undefined
  responsive: undefined
  /** `toggleDevTools` has opened them. They are a page of their own, in which scripts can run. */
  'devtools-opened': Pick<Page, 'executeScript'>
  destroyed: undefined
}

export interface GuestOptions {
  html: string
  /**
   * Decides about each address that the page asks for, redirects anew; absent: the page has no network. Private
   * addresses and WebSockets are refused whatever it says.
   */
  mayRequest?: (url: string) => boolean
  /** Files in and below it can be shown by relative addresses, where `pageServer.setFileGuard` allows them. */
  folder?: string
  /** Hears what a click in the page would open elsewhere. Nothing opens by itself. */
  onLink?: (url: string) => void
}

export interface SiteOptions {
  url: string
  /** Keys that together with Ctrl or Cmd never reach the site, in small letters. */
  heldKeys?: readonly string[]
}

export interface SiteState {
  url: string
  title: string
  canGoBack: boolean
  canGoForward: boolean
  isLoading: boolean
  /** Nothing of it came. */
  hasFailed: boolean
}

export interface SiteEvents {
  changed: SiteState
  /** A held key, or Escape or Enter, which the site gets as well. */
  key: { key: string; control: boolean; meta: boolean; shift: boolean; alt: boolean }
  /** The user wants to see the address in another window; nothing opens by itself. */
  link: string
  /** It talks with this one; people sign in so. */
  'window-opened': AppWindow
  /** Its frame is no more. */
  gone: undefined
}

/** A foreign site in a frame of a page. */
export interface Site {
  /** The first frame that loads this address shows the site from then on. */
  readonly address: string
  on<E extends keyof SiteEvents>(event: E, listener: (value: SiteEvents[E]) => void): Unsubscribe
  once<E extends keyof SiteEvents>(event: E, listener: (value: SiteEvents[E]) => void): Unsubscribe
  getState(): SiteState
  go(step: -1 | 1): Promise<void>
  reload(): Promise<void>
  /** Marks a text and shows the next place of it; an empty text takes the marks away. */
  find(text: string, step?: 1 | -1): Promise<{ count: number; current: number }>
}

export interface Page {
  readonly id: number
  /** A page shown inside another one (a "webview") is never trusted. */
  readonly kind: 'window' | 'webview'
  on<E extends keyof PageEvents>(event: E, listener: (value: PageEvents[E]) => void): Unsubscribe
  once<E extends keyof PageEvents>(event: E, listener: (value: PageEvents[E]) => void): Unsubscribe
  isDestroyed(): boolean
  /** The address as the application knows it: `file:` for its own pages. */
  getURL(): string
  loadFile(path: string, options?: { query?: Record<string, string>; hash?: string }): Promise<void>
  loadURL(url: string): Promise<void>
  reload(): void
  /** Pushes a message to the page's bridge; quietly nothing when the page is gone. */
  send(channel: string, ...args: unknown[]): void
  /**
   * Decides what happens when the page asks for a new window; default "deny". An allowed one is a child: it keeps its
   * opener, and its title names the host, since it has no address bar. What it asks for comes to its own handler.
   */
  setWindowOpenHandler(handler: (request: WindowRequest) => 'allow' | 'deny'): void
  /**
   * Takes in HTML that isn't ours, and answers the address at which one frame of this page can show it, once. Give
   * the frame `sandbox="allow-scripts"`. The guest has no bridge, storage, permission or window of its own, and
   * can't go elsewhere. It posts `{ guest: 'height', value }` to the page around it whenever its height changes.
   */
  addGuest(options: GuestOptions): Promise<string>
  /**
   * Prepares a foreign site for one frame of this page. Give the frame a `sandbox` that allows what the site needs to
   * work as in a browser, and not "allow-top-navigation": then it reaches nothing of the page around it.
   */
  addSite(options: SiteOptions): Promise<Site>
  executeScript<T = unknown>(source: string): Promise<T>
  /** The script call stack of a page that hangs, or an empty text. */
  collectCallStack(): Promise<string>
  toggleDevTools(): void
  /** As the usual keys do it, where the focus is. */
  paste(): void
}

// ---- messages -----------------------------------------------------------------------------------------

interface PageFrame {
  /** As `Page.getURL`: `file:` for the application's own pages. */
  url: string
  parent: PageFrame | null
}

export interface MessageEvent {
  sender: Page
  senderFrame: PageFrame | null
}

export type RequestHandler = (event: MessageEvent, ...args: never[]) => unknown
export type MessageListener = (event: MessageEvent, ...args: never[]) => void

/**
 * Named channels between pages and this process. Works before `start` and without any window, so that
 * services register their channels whenever they start.
 */
export interface Messages {
  /** One handler a channel; its result or failure is the reply. */
  handle(channel: string, handler: RequestHandler): Unsubscribe
  on(channel: string, listener: MessageListener): Unsubscribe
  /** What pages ask and tell waits so long: they may load before those who answer them. */
  holdUntil(ready: Promise<void>): void
  /** What the server calls for each arriving request; tests call it with an event of their own. */
  request(event: MessageEvent, channel: string, args: unknown[]): Promise<unknown>
  /** Resolves with the first request: a page works. */
  whenAsked(): Promise<void>
  /** Resolves when no request is left without its reply. */
  whenAnswered(): Promise<void>
  deliver(event: MessageEvent, channel: string, args: unknown[]): void
}

// ---- the desktop --------------------------------------------------------------------------------------

interface MessageBoxOptions {
  type?: 'none' | 'info' | 'warning' | 'error' | 'question'
  title?: string
  message: string
  detail?: string
  buttons?: string[]
  defaultId?: number
  /** The answer when the box is closed without a choice; default: the last button. */
  cancelId?: number
  /** Closes the box when the question has settled itself. */
  signal?: AbortSignal
}

export interface FileFilter {
  name: string
  extensions: string[]
}

interface OpenDialogOptions {
  title?: string
  defaultPath?: string
  filters?: FileFilter[]
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'createDirectory' | 'showHiddenFiles')[]
}

interface SaveDialogOptions {
  title?: string
  defaultPath?: string
  filters?: FileFilter[]
}

export interface Dialogs {
  /** Works before any window exists. */
  showMessageBox(options: MessageBoxOptions, parent?: AppWindow): Promise<{ response: number }>
  showOpenDialog(
    options: OpenDialogOptions,
    parent?: AppWindow,
  ): Promise<{ canceled: boolean; filePaths: string[] }>
  showSaveDialog(
    options: SaveDialogOptions,
    parent?: AppWindow,
  ): Promise<{ canceled: boolean; filePath?: string }>
}

/** What the desktop has to know of a program. */
export interface ProgramEntry {
  /** Names it among all programs: "org.example.Program". */
  id: string
  name: string
  /** Path of a picture. */
  icon?: string
  /** Whether people find it in the menu of programs. Only Linux asks; elsewhere installers put it there. */
  isInMenu?: boolean
  /** Links that begin with it and a colon are for this program. */
  scheme: string
  /** How Wayland calls its windows, to which the desktop then gives name and icon of this entry. */
  windowClass: string
  /** Program and arguments that start it; the link comes last. */
  command: string[]
  /** Linux: where a script may lie that runs the command; best a path without blanks. */
  launcher: string
}

export interface Notice {
  title: string
  body?: string
  silent?: boolean
  /** The person wants to see what it is about. */
  onClick?: () => void
}

export interface Desktop {
  /**
   * Makes the program known to the system, which then starts it for links of its scheme. Notices and global shortcuts
   * go by the same entry, so this comes first. False: the system learns it only from an installed program.
   */
  registerProgram(entry: ProgramEntry): Promise<boolean>
  /** Shows a notice beside all windows. Fails where nothing can show it. */
  notify(notice: Notice): Promise<void>
  /** Hands an address to the system's default program. The caller has checked the scheme. */
  openExternal(url: string): Promise<void>
  openPath(path: string): Promise<void>
  showItemInFolder(path: string): Promise<void>
  /** Fails with the code "ENOTRASH" where there is none. */
  trashItem(path: string): Promise<void>
}

export interface TrayMenuItem {
  /** Without one it is a line between the others. */
  label?: string
  isEnabled?: boolean
  /** Gives it a tick, or the place for one. */
  isChecked?: boolean
  onClick?(): void
}

export interface TrayOptions {
  title: string
  /** Path of a PNG file with transparency. */
  icon: string
  menu: readonly TrayMenuItem[]
  onClick(): void
}

export interface Tray {
  /** Whether the desktop shows it now. Many have no place for it, and it may come and go: nothing may hide behind it then. */
  readonly isShown: boolean
  onShownChanged(listener: () => void): Unsubscribe
  /** Resolves once the desktop has told whether it shows the icon. */
  readonly settled: Promise<void>
  setMenu(items: readonly TrayMenuItem[]): void
  remove(): void
}

export interface GlobalShortcut {
  /** Names it to the desktop, which may remember the keys that the person chose for it. */
  id: string
  /** What it does, in words for people. */
  description: string
  /** The wished keys, such as "CommandOrControl+Shift+E". */
  accelerator: string
  onPressed(): void
}

export interface ShortcutAnswer {
  /** "refused": another program has the keys, or the person said no. "unsupported": they can't be had here at all. */
  state: 'active' | 'refused' | 'unsupported'
  /** What the desktop calls the keys; there where it lets the person choose them. */
  keys?: string
}

/** Keys that reach the program whichever window has the focus. */
export interface GlobalShortcuts {
  /** From now on these and no others. Answers by id what became of each. */
  set(shortcuts: readonly GlobalShortcut[]): Promise<Map<string, ShortcutAnswer>>
}

export interface Displays {
  getAll(): Display[]
  getPrimary(): Display
  /** The display that overlaps the rectangle most, else the nearest. */
  getMatching(rectangle: Rectangle): Display
  /** Null where the desktop doesn't tell; only X11 does. */
  getPointer(): Promise<{ x: number; y: number } | null>
  /** Resolves once the system has told its displays. Until then there is one made up, on some desktops for ever. */
  whenKnown(): Promise<void>
}

export type ThemeSource = 'system' | 'light' | 'dark'

export interface NativeTheme {
  readonly shouldUseDarkColors: boolean
  source: ThemeSource
  onUpdated(listener: () => void): Unsubscribe
}

// ---- the loopback server ------------------------------------------------------------------------------

/** How the forward proxy of the pages reaches a host: "direct", or the address of the next proxy. */
export type ProxyRoute = (url: string) => string | Promise<string>

interface ByteRequest {
  event: MessageEvent
  method: string
  /** The path below the route's own. */
  path: string
  query: URLSearchParams
  headers: Record<string, string | undefined>
  body: NodeJS.ReadableStream
}

interface ByteResponse {
  status: number
  headers?: Record<string, string>
  body?: NodeJS.ReadableStream | Uint8Array | string
}

export interface PageServer {
  /** The pages' origin. */
  readonly origin: string
  /** Bytes both ways by plain HTTP for the application's own pages, guarded by the window's token. */
  handleBytes(route: string, handler: (request: ByteRequest) => Promise<ByteResponse>): Unsubscribe
  /** Decides whether pages may read a file of the user through their `file:` address; default: none. */
  setFileGuard(guard: (path: string) => boolean | Promise<boolean>): void
  /** Counts at once, also for connections that are open. */
  setProxyRoute(route: ProxyRoute): void
  /** A connection to this very IP address, on the way that requests of the pages to `url` take. */
  connect(url: URL, address: string): Promise<Socket>
}

import type { Unsubscribe } from '../types'

export interface TabBrowserOptions {
  /** Names its storage, which lasts: cookies, logins and all that pages keep. Letters, digits, "-" and "_". */
  partition: string
  /** Keeps nothing: its storage ends with it. */
  isPrivate?: boolean
  /** Never to be seen. Else it has a window with tabs and an address bar, hidden until `show`. */
  isHeadless?: boolean
  /** Whatever its pages ask for, nothing of this computer and its network answers them. */
  isPublicOnly?: boolean
  /**
   * Behind the next proxy a name counts as it is, since often nobody here knows where it leads. Not for pages with
   * scripts.
   */
  trustsNames?: boolean
}

export interface TabBrowserEvents {
  /** One came or went, or shows another page. */
  'tabs-changed': undefined
  /** The user has closed it, or `close` has. */
  closed: undefined
}

/** A browser beside the one that shows the application: neither sees anything of the other. */
export interface TabBrowser {
  on<E extends keyof TabBrowserEvents>(event: E, listener: (value: TabBrowserEvents[E]) => void): Unsubscribe
  /** The oldest first, those of the user included. */
  readonly tabs: readonly Tab[]
  /** `isShown` keeps the new window in sight: Wayland gives none back that was ever hidden. */
  openTab(options?: { isShown?: boolean }): Promise<Tab>
  show(): Promise<void>
  hide(): Promise<void>
  close(): Promise<void>
}

export interface ScreenshotOptions {
  format?: 'png' | 'jpeg'
  /** Of a JPEG, from 0 to 100. */
  quality?: number
  /** Also what has to be scrolled to. */
  fullPage?: boolean
}

/** What a screen reader tells of an element. */
export interface AccessibleNode {
  role: string
  name: string
  value?: string
  /** How deep it lies in those around it. */
  depth: number
}

export interface Tab {
  readonly id: string
  readonly url: string
  /** Resolves when the page can be read; what it shows may still be loading. */
  load(url: string, patienceMs?: number): Promise<void>
  /** The value of an expression, or of the promise that it gives. */
  evaluate<T = unknown>(expression: string, patienceMs?: number): Promise<T>
  captureScreenshot(options?: ScreenshotOptions): Promise<Buffer>
  readAccessibleTree(): Promise<AccessibleNode[]>
  /** As the page's own style sheet has it for paper; A4 when it says nothing of a size. */
  printToPdf(): Promise<Buffer>
  /** Puts it in front of the others. */
  activate(): Promise<void>
  close(): Promise<void>
}

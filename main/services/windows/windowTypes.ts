import type { WindowOptions } from '@runtime'
import { isX11Session } from '@runtime/desktop/x11'

/** The kinds of windows; each has one row in the registry below. */
export const WindowType = {
  Main: 'Main',
  /** One tab in a window of its own. */
  SubWindow: 'SubWindow',
  /** A quick question to a model, from anywhere. */
  QuickAssistant: 'QuickAssistant',
  /** Appears beside text that was selected in any program. */
  SelectionToolbar: 'SelectionToolbar',
  /** Shows what became of the selected text. */
  SelectionAction: 'SelectionAction',
  /** Where a model browses. */
  McpBrowser: 'McpBrowser',
  /** A document on its way to the printer or into a PDF. */
  Print: 'Print',
} as const
export type WindowType = (typeof WindowType)[keyof typeof WindowType]

/** Window options; those under `platformOverrides` count on their system alone. */
export interface WindowOptionSet extends WindowOptions {
  platformOverrides?: { mac?: WindowOptions; win?: WindowOptions; linux?: WindowOptions }
}

export interface WindowBehavior {
  /** The level at which the window stays on top, such as "floating"; absent: the plain one. */
  alwaysOnTop?: { level?: string; relativeLevel?: number }
  visibleOnAllWorkspaces?: { enabled: boolean } & Record<string, unknown>
  hideOnBlur?: boolean
}

export interface SingletonConfig {
  /** "eager": the window is made, hidden, as soon as the application has started. */
  warmup?: 'eager' | 'lazy'
  /** For how many seconds a closed window waits to be opened again; -1: for ever, absent or 0: not at all. */
  retentionTime?: number
}

/** Absent sizes count as 0. */
export interface PoolConfig {
  /** Idle windows to begin with; absent: the larger of `standbySize` and `recycleMinSize`. */
  initialSize?: number
  /** Idle windows that are ready at any time. */
  standbySize?: number
  /** Idle windows that stay however long nobody needs them. */
  recycleMinSize?: number
  /** A closed window is kept while the pool has no more windows than this, open ones included. */
  recycleMaxSize?: number
  /** When the first idle windows are made: after the start, or when a window is closed. */
  warmup?: 'eager' | 'lazy'
  /** After so many seconds without use all idle windows but `recycleMinSize` end; default 300, 0: never. */
  inactivityTimeout?: number
  /** Until then one of them ends each time so many seconds have passed; default 60, 0: never. */
  decayInterval?: number
}

type Lifecycle =
  | { lifecycle: 'default'; rememberBounds?: never }
  /** There is one window, and `open` brings it forward. With `rememberBounds` it reopens where the user left it. */
  | { lifecycle: 'singleton'; rememberBounds?: boolean; singletonConfig?: SingletonConfig }
  /** Closed windows are hidden and used again. */
  | { lifecycle: 'pooled'; rememberBounds?: never; poolConfig: PoolConfig }

export type WindowTypeMetadata = Lifecycle & {
  /**
   * "auto" (default): the window shows itself once its page has painted. "immediate": it is visible from the
   * start. "manual": its owner shows it.
   */
  showMode?: 'auto' | 'immediate' | 'manual'
  /** The page, below the folder of the built pages; absent: the owner loads what it likes. */
  htmlPath?: string
  /** The bridge script; absent: the standard one, empty: none. */
  bridgeScript?: string
  windowOptions: WindowOptionSet
  behavior?: WindowBehavior
}

const MIN_WINDOW_WIDTH = 960
const MIN_WINDOW_HEIGHT = 600
export const ACTION_WINDOW_WIDTH = 500
export const ACTION_WINDOW_HEIGHT = 400

export const WINDOW_TYPE_REGISTRY: Record<WindowType, WindowTypeMetadata> = {
  Main: {
    lifecycle: 'singleton',
    showMode: 'manual',
    htmlPath: 'windows/main/index.html',
    rememberBounds: true,
    windowOptions: {
      title: 'Vorelith',
      width: 1200,
      height: 800,
      minWidth: MIN_WINDOW_WIDTH,
      minHeight: MIN_WINDOW_HEIGHT,
    },
  },
  SubWindow: {
    lifecycle: 'default',
    // Except on X11, it would flicker if it waited hidden for its page: the browser shows every new one at once.
    showMode: isX11Session() ? 'auto' : 'immediate',
    htmlPath: 'windows/subWindow/index.html',
    windowOptions: { title: 'Vorelith', width: 1000, height: 700, minWidth: 600, minHeight: 400 },
  },
  QuickAssistant: {
    lifecycle: 'default',
    showMode: 'manual',
    htmlPath: 'windows/quickAssistant/index.html',
    windowOptions: {
      title: 'Vorelith',
      width: 560,
      height: 420,
      minWidth: 360,
      minHeight: 300,
      frame: false,
      skipTaskbar: true,
      alwaysOnTop: true,
    },
    behavior: { alwaysOnTop: { level: 'floating' }, visibleOnAllWorkspaces: { enabled: true } },
  },
  SelectionToolbar: {
    lifecycle: 'default',
    showMode: 'manual',
    htmlPath: 'windows/selectionToolbar/index.html',
    windowOptions: {
      width: 350,
      height: 43,
      frame: false,
      focusable: false,
      skipTaskbar: true,
      alwaysOnTop: true,
    },
    behavior: { alwaysOnTop: { level: 'screen-saver' } },
  },
  SelectionAction: {
    lifecycle: 'pooled',
    showMode: 'manual',
    htmlPath: 'windows/selectionAction/index.html',
    windowOptions: {
      title: 'Vorelith',
      width: ACTION_WINDOW_WIDTH,
      height: ACTION_WINDOW_HEIGHT,
      minWidth: 300,
      minHeight: 200,
      frame: false,
    },
    // The selection service holds the pool back while nobody uses it.
    poolConfig: { recycleMinSize: 1, recycleMaxSize: 3, warmup: 'eager' },
  },
  McpBrowser: {
    lifecycle: 'default',
    showMode: 'manual',
    bridgeScript: '',
    windowOptions: { width: 1200, height: 800, frame: false },
  },
  Print: {
    lifecycle: 'default',
    showMode: 'manual',
    bridgeScript: '',
    // A4 at 96 dots an inch.
    windowOptions: { width: 794, height: 1123 },
  },
}

export function getWindowTypeMetadata(type: WindowType): WindowTypeMetadata {
  if (!Object.hasOwn(WINDOW_TYPE_REGISTRY, type)) {
    throw new Error(
      `WindowType '${type}' is not registered in WINDOW_TYPE_REGISTRY. Register it before calling open() or create().`,
    )
  }
  return WINDOW_TYPE_REGISTRY[type]
}

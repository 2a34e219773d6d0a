import type { WindowOptions } from '@runtime'

/** The kinds of windows; each has one row in the registry below. */
export const WindowType = {
  Main: 'Main',
  /** One tab in a window of its own. */
  SubWindow: 'SubWindow',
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

/** `open` brings the one window of a "singleton" type forward instead of creating a second. */
type Lifecycle =
  | { lifecycle: 'default'; rememberBounds?: never }
  /** With `rememberBounds` the window reopens where the user left it. */
  | { lifecycle: 'singleton'; rememberBounds?: boolean }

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

export const MIN_WINDOW_WIDTH = 960
export const MIN_WINDOW_HEIGHT = 600

export const WINDOW_TYPE_REGISTRY: Record<WindowType, WindowTypeMetadata> = {
  Main: {
    lifecycle: 'singleton',
    showMode: 'manual',
    htmlPath: 'windows/main/index.html',
    rememberBounds: true,
    windowOptions: {
      title: 'Vorelith',
      width: 1200,
      height: 760,
      minWidth: MIN_WINDOW_WIDTH,
      minHeight: MIN_WINDOW_HEIGHT,
    },
  },
  SubWindow: {
    lifecycle: 'default',
    // Hiding it until its page has painted would let it flicker: the browser shows every new window at once.
    showMode: 'immediate',
    htmlPath: 'windows/subWindow/index.html',
    windowOptions: { title: 'Vorelith', width: 960, height: 720, minWidth: 480, minHeight: 400 },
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

import type { AppWindow, WindowOptions } from '@runtime'

import type { WindowBehavior } from './windowTypes'
import type { ManagedWindow } from './WindowManager'

/** Gives a new window the behaviour of its type. */
export function applyWindowBehavior(
  window: AppWindow,
  behavior: WindowBehavior | undefined,
  windowId: string,
  getHideOnBlurOverride: (windowId: string) => boolean | undefined,
  options: WindowOptions,
): void {
  if (behavior?.alwaysOnTop?.level && options.alwaysOnTop) stayOnTop(window, behavior, true)
  if (behavior?.visibleOnAllWorkspaces) {
    const { enabled, ...platformOptions } = behavior.visibleOnAllWorkspaces
    window.setVisibleOnAllWorkspaces(enabled, platformOptions)
  }
  if (behavior?.hideOnBlur) {
    window.on('blur', () => {
      if (window.isDestroyed() || !window.isVisible() || getHideOnBlurOverride(windowId) === false) return
      window.hide()
    })
  }
}

/** Changes the behaviour of windows while they live. */
export class BehaviorController {
  private readonly hideOnBlurOverride = new Map<string, boolean>()

  constructor(private readonly getManagedWindow: (windowId: string) => ManagedWindow | undefined) {}

  /** Lets one window stay when it loses the focus, or hide again. */
  setHideOnBlur(windowId: string, enabled: boolean): void {
    if (this.getManagedWindow(windowId)?.metadata.behavior?.hideOnBlur) {
      this.hideOnBlurOverride.set(windowId, enabled)
    }
  }

  /** Answers whether the desktop could do it. */
  setAlwaysOnTop(windowId: string, enabled: boolean): boolean {
    const managed = this.getManagedWindow(windowId)
    if (!managed || managed.window.isDestroyed()) return false
    return stayOnTop(managed.window, managed.metadata.behavior, enabled)
  }

  getHideOnBlurOverride = (windowId: string): boolean | undefined => this.hideOnBlurOverride.get(windowId)

  clearForWindow(windowId: string): void {
    this.hideOnBlurOverride.delete(windowId)
  }
}

function stayOnTop(window: AppWindow, behavior: WindowBehavior | undefined, on: boolean): boolean {
  const { level, relativeLevel } = behavior?.alwaysOnTop ?? {}
  return window.setAlwaysOnTop(on, level, level === undefined ? undefined : relativeLevel)
}

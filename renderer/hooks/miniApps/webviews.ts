import type { WebviewState } from '@shared/ipc/webview'
import { useSyncExternalStore } from 'react'

export interface Webview extends WebviewState {
  /** Names it to the main process; empty as long as it isn't there. */
  id: string
  /** A browser keeps no login of it in a frame, so it is shown in a window of its own. */
  needsWindow?: boolean
  /** Begins anew, where there is nothing yet that could load again. */
  retry?: () => void
}

/** What the sites of mini apps show now, by the id of the app. Pages only read it: they come and go. */
class Webviews {
  private readonly all = new Map<string, Webview>()
  private readonly listeners = new Set<() => void>()

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }
  readonly get = (appId: string): Webview | undefined => this.all.get(appId)
  readonly set = (appId: string, webview: Webview | undefined): void => {
    if (webview) this.all.set(appId, webview)
    else this.all.delete(appId)
    for (const listener of this.listeners) listener()
  }
}

export const webviews = new Webviews()

export const useWebview = (appId: string): Webview | undefined =>
  useSyncExternalStore(webviews.subscribe, () => webviews.get(appId))

const loaded = new Set<string>()

export function setWebviewLoaded(appId: string, isLoaded: boolean): void {
  if (isLoaded) loaded.add(appId)
  else loaded.delete(appId)
}
export const getWebviewLoaded = (appId: string): boolean => loaded.has(appId)
export const clearWebviewState = (appId: string): void => setWebviewLoaded(appId, false)

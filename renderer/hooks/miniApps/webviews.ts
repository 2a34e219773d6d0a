import type { WebviewState } from '@shared/ipc/webview'
import { useSyncExternalStore } from 'react'

export interface Webview extends WebviewState {
  /** Id of the web view in the main process; empty until it exists. */
  id: string
  /** Shown in a window of its own, because a browser would keep no login for it in an iframe. */
  needsWindow?: boolean
  /** Opens the web view again, when opening has failed and there is none that could reload. */
  retry?: () => void
}

/** State of the mini apps' web views, keyed by app id. It is kept outside of the pages, which come and go. */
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

import { z } from 'zod'

import { defineRoute, nothing } from './define'

const webviewId = z.string()

/** External websites in frames of a window, such as mini apps. `WebviewContainer` shows them. */
export const webviewRoutes = {
  /**
   * Returns the address that a frame of the calling window loads to show the site. Null: browsers keep no login of such
   * a site in a frame, so it needs a window of its own.
   */
  'webview.open': defineRoute({
    input: z.strictObject({ url: z.url({ protocol: /^https?$/ }) }),
    output: z.strictObject({ webviewId, address: z.string() }).nullable(),
  }),
  'webview.open_window': defineRoute({
    input: z.strictObject({ url: z.url({ protocol: /^https?$/ }) }),
    output: nothing,
  }),
  'webview.go': defineRoute({
    input: z.strictObject({ webviewId, to: z.enum(['back', 'forward', 'reload']) }),
    output: nothing,
  }),
  /** Highlights a text and scrolls to its next match; an empty text removes the highlights. */
  'webview.find': defineRoute({
    input: z.strictObject({ webviewId, text: z.string(), isBackwards: z.boolean().optional() }),
    output: z.strictObject({ count: z.number(), current: z.number() }),
  }),
  /** Whether links that open a new window go to the system's browser (the default) or open a window here. */
  'webview.set_open_link_external': defineRoute({
    input: z.strictObject({ webviewId, isExternal: z.boolean() }),
    output: nothing,
  }),
}

export interface WebviewState {
  url: string
  title: string
  canGoBack: boolean
  canGoForward: boolean
  isLoading: boolean
  /** Whether nothing of the site could be loaded. */
  hasFailed: boolean
}

interface WebviewKey {
  webviewId: string
  /** In lower case. */
  key: string
  control: boolean
  meta: boolean
  shift: boolean
  alt: boolean
}

export interface WebviewEvents {
  /** Path of a file that was downloaded from a site. */
  'webview.downloaded': string
  'webview.changed': WebviewState & { webviewId: string }
  /**
   * A key pressed in the site, for shortcuts of the application. Of these, the site itself only gets Escape and Enter.
   */
  'webview.search_hotkey_pressed': WebviewKey
}

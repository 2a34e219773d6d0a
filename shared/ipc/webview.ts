import { z } from 'zod'

import { defineRoute, nothing } from './define'

const webviewId = z.string()

/** Foreign sites in frames of a window, such as mini apps. `WebviewContainer` shows them. */
export const webviewRoutes = {
  /**
   * Answers the address that a frame of the calling window loads to show the site. Null: a browser keeps no login of
   * such a site in a frame, so it needs a window of its own.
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
  /** Marks a text and shows the next place of it; an empty text takes the marks away. */
  'webview.find': defineRoute({
    input: z.strictObject({ webviewId, text: z.string(), isBackwards: z.boolean().optional() }),
    output: z.strictObject({ count: z.number(), current: z.number() }),
  }),
  /** Whether links to new windows go to the system's browser, as they do at first, or open a window here. */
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
  /** Nothing of it came. */
  hasFailed: boolean
}

interface WebviewKey {
  webviewId: string
  /** In small letters. */
  key: string
  control: boolean
  meta: boolean
  shift: boolean
  alt: boolean
}

export interface WebviewEvents {
  /** The path of a file that a site has saved. */
  'webview.downloaded': string
  'webview.changed': WebviewState & { webviewId: string }
  /** Pressed in the site, which gets only Escape and Enter as well. */
  'webview.search_hotkey_pressed': WebviewKey
}

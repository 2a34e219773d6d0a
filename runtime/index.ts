/**
 * A desktop runtime for programs written in Node.js: it shows their pages in the Chromium-based browser that is
 * already installed. `app` starts and ends it, `createWindow` opens a window, `messages` are the named channels
 * between pages and this process, `pageServer` gives pages bytes, files and the network; dialogs, displays and
 * the rest of the desktop stand beside them. It knows nothing of the program that uses it.
 */
export { app } from './app'
export { createTray, desktop, dialogs, displays, globalShortcuts, nativeTheme } from './desktop/index'
export { setErrorHook } from './errors'
export { isPublicAddress, isPublicHost } from './guests/publicAddresses'
export { messages } from './messages'
export { pageServer } from './server/index'
export type * from './tabs/types'
export * from './types'
export { createWindow } from './windows/index'

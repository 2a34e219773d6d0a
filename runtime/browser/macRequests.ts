import type { TargetInfo } from './protocol'

/**
 * A Mac hands links, files and clicks in the Dock to whichever instance of a browser runs, and ours are such. What comes
 * from there has its address when it appears; what a page or a person opens within the browser has none yet.
 */
export const isForUsersBrowser = ({ url, openerId }: TargetInfo): boolean =>
  process.platform === 'darwin' && !openerId && /^(https?|file):/.test(url)

/** Somebody wants to see the windows that run, and the browser knows of none with tabs. */
export const isClickInDock = ({ url }: TargetInfo): boolean =>
  process.platform === 'darwin' && /^\w+:\/\/newtab\//.test(url)

export const isMac = process.platform === 'darwin'
export const isWin = process.platform === 'win32'
export const isLinux = process.platform === 'linux'
export const isDarwinX64 = isMac && process.arch === 'x64'
/** The Windows build that keeps its data beside its executable. */
export const isPortable = isWin && 'PORTABLE_EXECUTABLE_DIR' in process.env

/**
 * `npm run dev` sets NODE_ENV to "development"; every other start, also `npm start` in a clone, behaves as
 * the packaged program. Both values are live: read them where they are needed, don't copy them.
 */
export let isDev = process.env.NODE_ENV === 'development'
export let isPackaged = !isDev

/** Lets a test see the other behaviour. */
export function setRunMode(mode: 'development' | 'packaged'): void {
  isDev = mode === 'development'
  isPackaged = !isDev
}

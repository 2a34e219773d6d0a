import type { AppWindow, WindowOptions } from '../types'

export function createWindow(_options: WindowOptions): AppWindow {
  throw new Error('A window needs the running browser: await app.whenReady() first')
}

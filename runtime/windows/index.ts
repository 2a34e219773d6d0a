import { messages } from '../messages'
import type { AppWindow, WindowOptions } from '../types'
import { Desk, type DeskOptions } from './desk'
import { BrowserPage } from './page'

let desk: Desk | null = null

/** Puts up the desk; windows may be asked for at once and open as soon as the browser is ready. */
export function setUpDesk(options: DeskOptions): Desk {
  return (desk = new Desk(options))
}

export function createWindow(options: WindowOptions = {}): AppWindow {
  if (!desk) throw new Error('A window needs the runtime: await app.whenReady() first')
  if (options.webPreferences?.partition)
    throw new Error('Windows have no storage partitions of their own yet')
  return desk.createWindow(options)
}

/** `pageTransport.pathOf` asks so; no other sender can have a named file. */
messages.handle('runtime:path-of-file', ({ sender }, name: string) =>
  sender instanceof BrowserPage ? sender.pathOfFile(name) : '',
)

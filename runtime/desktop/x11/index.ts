/**
 * What X11 lets us do to a window that the browser owns: hide and show it, keep it above the others, put it on
 * all workspaces, raise and focus it. Pure Node.js over the display's socket.
 *
 *   const x11 = await connectX11()              // null: no X11 session (Wayland, macOS, Windows, headless)
 *   const id = await x11?.findWindow({ pid: browser.pid, title: 'the page title' })
 *   if (x11 && id) await x11.hide(id)
 *
 * An order for a window that is gone does nothing.
 */
import type { Rectangle } from '../../types'
import { openConnection } from './connection'
import { createX11 } from './windows'

export interface X11WindowQuery {
  /** Process that owns the window (_NET_WM_PID). */
  pid?: number
  /** Either part of WM_CLASS. */
  wmClass?: string
  /** The whole title. */
  title?: string
  /** What the window is to its program (WM_WINDOW_ROLE). */
  role?: string
}

export interface X11 {
  /** The newest top-level window that fits all given criteria, shown or hidden. */
  findWindow(query: X11WindowQuery): Promise<number | null>
  /**
   * Carries out `open`, with which a program opens a window, and hides that window before anybody sees it. Null when
   * none came. One at a time. It has a ground of the colour (0xffrrggbb) when it is shown.
   */
  hideNext(query: X11WindowQuery, open: () => Promise<void>, color?: number): Promise<number | null>
  /** Carries out `open` in the same way; the window comes at once, on a ground of this colour. */
  colorNext(query: X11WindowQuery, color: number, open: () => Promise<void>): Promise<void>
  hide(window: number): Promise<void>
  /**
   * Shows where it was and with the states it had. `focus: false` leaves the focus where it is, `isPlaced: false` the
   * choice of the place to the window manager.
   */
  show(window: number, options?: { focus?: boolean; isPlaced?: boolean }): Promise<void>
  /** Raises the window and gives it the focus, also when another program has it. */
  focus(window: number): Promise<void>
  /** Position and size of the window's content, in physical pixels. */
  setBounds(window: number, bounds: Partial<Rectangle>): Promise<void>
  /** Until the browser names it anew. */
  setTitle(window: number, title: string): Promise<void>
  setAbove(window: number, on: boolean): Promise<void>
  /** Cuts away all but a part with round corners. */
  setShape(window: number, part: Rectangle, radius: number): Promise<void>
  setOnAllWorkspaces(window: number, on: boolean): Promise<void>
  /** A dialog: it stays above its parent, which can't be used before it is closed. */
  setModal(window: number, parent: number): Promise<void>
  setSkipTaskbar(window: number, on: boolean): Promise<void>
  /** The window manager's frame with title and buttons. */
  setFrame(window: number, on: boolean): Promise<void>
  /** A window that never takes the keyboard. */
  setFocusable(window: number, on: boolean): Promise<void>
}

/** Whether this is an X11 session; known at once, so that callers can answer "not supported" truthfully. */
export function isX11Session(): boolean {
  return process.platform === 'linux' && Boolean(process.env.DISPLAY) && !process.env.WAYLAND_DISPLAY
}

/** There a window that was hidden or made small comes back only by the hand of its user. */
export const isWaylandSession = (): boolean =>
  process.platform === 'linux' && Boolean(process.env.WAYLAND_DISPLAY)

let shared: Promise<X11 | null> | null = null

/** One connection, shared by all callers. Fails when the session is X11 and its server can't be reached. */
export function connectX11(): Promise<X11 | null> {
  if (!isX11Session()) return Promise.resolve(null)
  shared ??= openConnection(process.env.DISPLAY!).then((connection) => {
    connection.onClose(() => (shared = null))
    return createX11(connection)
  })
  shared.catch(() => (shared = null))
  return shared
}

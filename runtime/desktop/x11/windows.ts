import { setTimeout as delay } from 'node:timers/promises'

import type { Rectangle } from '../../types'
import { request, type X11Connection } from './connection'
import type { X11, X11WindowQuery } from './index'
import { createProtocol, isGone, type Protocol } from './protocol'
import { createShelter } from './shelter'

const ALL_WORKSPACES = 0xffffffff
/** "A pager or task bar asks": window managers then don't hold the request back as a stolen focus. */
const ON_BEHALF_OF_USER = 2
/** The first of the size hints holds flags: the user chose the position, and the last hint counts. */
const USER_POSITION = 1
const HAS_GRAVITY = 1 << 9
const SIZE_HINTS = 18
/** The position is that of the content, whatever frame comes around it. */
const STATIC_GRAVITY = 10
const INPUT_HINT = 1
const WITHDRAWN = 0
/** In the hints that all window managers know of their oldest common toolkit: the third value counts. */
const DECORATIONS = 2

/** What a window manager forgets while a window is hidden. */
interface Hidden {
  states: number[]
  desktop: number[]
}

export function createX11(connection: X11Connection): X11 {
  const x = createProtocol(connection)
  const takeNext = createShelter(connection, x)
  const hidden = new Map<number, Hidden>()
  let shapes: Promise<number | null> | undefined

  /** Carries out an order and waits until the server has it. */
  const order = async (act: () => Promise<void>) => {
    try {
      await act()
      await x.settled()
    } catch (error) {
      if (!isGone(error)) throw error
    }
  }

  const setState = (window: number, name: string, on: boolean) =>
    order(async () => {
      const state = await x.atom(name)
      const kept = hidden.get(window)
      if (kept) kept.states = [...kept.states.filter((other) => other !== state), ...(on ? [state] : [])]
      else await x.tellManager(window, '_NET_WM_STATE', [on ? 1 : 0, state, 0, ON_BEHALF_OF_USER])
    })

  /** The window manager takes a window over, or lets it go, a little later than the window is shown or hidden. */
  const becomesManaged = async (window: number, expected = true) => {
    for (let attempt = 0; attempt < 25; attempt++) {
      const [state = WITHDRAWN] = await x.getNumbers(window, 'WM_STATE')
      if ((state !== WITHDRAWN) === expected) return
      await delay(10)
    }
  }

  const activate = async (window: number) => {
    await becomesManaged(window)
    await x.tellManager(window, '_NET_ACTIVE_WINDOW', [ON_BEHALF_OF_USER])
  }

  const remember = async (window: number) => {
    const [states, desktop] = await Promise.all([
      x.getNumbers(window, '_NET_WM_STATE'),
      x.getNumbers(window, '_NET_WM_DESKTOP'),
    ])
    hidden.set(window, { states, desktop })
  }

  const hide = (window: number) =>
    order(async () => {
      if (hidden.has(window)) return
      await becomesManaged(window)
      await remember(window)
      const place = await x.positionOf(window)
      // The server's notice comes when the window is gone: screen readers would not hear of it, nor when it is back.
      x.tellUnfocused(window)
      x.unmap(window)
      x.tellWithdrawn(window)
      // Some window managers leave it where its frame was.
      await becomesManaged(window, false)
      x.configure(window, [place.x, place.y])
    })

  return {
    async findWindow(query) {
      // Programs have more windows than people see; these are the ones that a window manager knows or knew.
      const windows = [...(await x.getNumbers(x.root, '_NET_CLIENT_LIST')), ...hidden.keys()]
      const fits = await Promise.all(windows.map((window) => isMatch(x, window, query)))
      return windows.filter((_window, i) => fits[i]).toSorted((a, b) => b - a)[0] ?? null
    },

    async hideNext(query, open, color) {
      const found = await takeNext((window) => isMatch(x, window, query), open)
      if (!found) return null
      const { window, isHidden } = found
      if (color) x.setGround(window, color)
      if (isHidden) await order(() => remember(window))
      else await hide(window)
      return window
    },

    async colorNext(query, color, open) {
      await takeNext((window) => isMatch(x, window, query), open, color)
    },

    hide,

    show: (window, { focus = true, isPlaced = true } = {}) =>
      order(async () => {
        const kept = hidden.get(window)
        hidden.delete(window)
        if (kept) {
          await x.setNumbers(window, '_NET_WM_STATE', 'ATOM', kept.states)
          if (kept.desktop[0] === ALL_WORKSPACES) {
            await x.setNumbers(window, '_NET_WM_DESKTOP', 'CARDINAL', kept.desktop)
          }
          if (isPlaced) await keepPosition(x, window)
        }
        // A user time of zero asks the window manager to leave the focus alone.
        if (!focus) await x.setNumbers(window, '_NET_WM_USER_TIME', 'CARDINAL', [0])
        x.map(window)
        if (focus) await activate(window)
      }),

    focus: (window) => order(() => activate(window)),

    setBounds: (window, { x: left, y: top, width, height }) =>
      order(async () => x.configure(window, [left, top, width, height])),

    setTitle: (window, title) => order(() => x.setText(window, '_NET_WM_NAME', title)),
    setAbove: (window, on) => setState(window, '_NET_WM_STATE_ABOVE', on),
    setModal: async (window, parent) => {
      await order(() => x.setNumbers(window, 'WM_TRANSIENT_FOR', 'WINDOW', [parent]))
      await setState(window, '_NET_WM_STATE_MODAL', true)
    },
    setSkipTaskbar: (window, on) => setState(window, '_NET_WM_STATE_SKIP_TASKBAR', on),

    setFrame: (window, on) =>
      order(() =>
        x.setNumbers(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [DECORATIONS, 0, on ? 1 : 0, 0, 0]),
      ),

    setShape: (window, part, radius) =>
      order(async () => {
        shapes ??= x.extension('SHAPE')
        const code = await shapes
        const rows = roundedRows(part, radius).map((row) => {
          const bytes = Buffer.alloc(8)
          row.forEach((value, i) => bytes.writeInt16LE(value, 2 * i))
          return bytes
        })
        if (code) connection.tell(request(code, 1, 0, window, 0, Buffer.concat(rows)))
      }),

    setOnAllWorkspaces: (window, on) =>
      order(async () => {
        const desktop = on ? [ALL_WORKSPACES] : await x.getNumbers(x.root, '_NET_CURRENT_DESKTOP')
        const kept = hidden.get(window)
        if (kept) kept.desktop = desktop
        else await x.tellManager(window, '_NET_WM_DESKTOP', [desktop[0] ?? 0, ON_BEHALF_OF_USER])
      }),

    setFocusable: (window, on) =>
      order(async () => {
        const [flags = 0, , ...rest] = await x.getNumbers(window, 'WM_HINTS')
        const others = rest.length ? rest : Array<number>(7).fill(0)
        await x.setNumbers(window, 'WM_HINTS', 'WM_HINTS', [flags | INPUT_HINT, on ? 1 : 0, ...others])
        // The second way to get the focus: the window manager offers it and the window takes it.
        const takeFocus = await x.atom('WM_TAKE_FOCUS')
        const protocols = await x.getNumbers(window, 'WM_PROTOCOLS')
        const others2 = protocols.filter((protocol) => protocol !== takeFocus)
        await x.setNumbers(window, 'WM_PROTOCOLS', 'ATOM', on ? [...others2, takeFocus] : others2)
      }),
  }
}

/** A box with round corners as a pile of boxes: x, y, width and height of each. */
function roundedRows({ x, y, width, height }: Rectangle, radius: number): number[][] {
  const corner = Array.from({ length: radius }, (_, row) => {
    const inset = Math.round(radius - Math.sqrt(radius ** 2 - (radius - row - 0.5) ** 2))
    return { row, inset }
  })
  return [
    ...corner.flatMap(({ row, inset }) =>
      [row, height - 1 - row].map((line) => [x + inset, y + line, width - 2 * inset, 1]),
    ),
    [x, y + radius, width, height - 2 * radius],
  ]
}

/** Without this, a window manager chooses a new place for a window that comes back, or counts its frame in. */
async function keepPosition(x: Protocol, window: number): Promise<void> {
  const hints = await x.getNumbers(window, 'WM_NORMAL_HINTS')
  const values = Array.from({ length: SIZE_HINTS }, (_, i) => hints[i] ?? 0)
  values[0]! |= USER_POSITION | HAS_GRAVITY
  values[SIZE_HINTS - 1] = STATIC_GRAVITY
  await x.setNumbers(window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', values)
}

/** Asks only for what the query names: it looks at the windows of all programs, and often many times in a row. */
async function isMatch(
  x: Protocol,
  window: number,
  { pid, wmClass, title, role }: X11WindowQuery,
): Promise<boolean> {
  const textOf = async (name: string) => (await x.getProperty(window, name)).toString('latin1')
  try {
    const fits = await Promise.all([
      pid === undefined || x.getNumbers(window, '_NET_WM_PID').then(([owner]) => owner === pid),
      wmClass === undefined || textOf('WM_CLASS').then((classes) => classes.split('\0').includes(wmClass)),
      title === undefined || titleOf(x, window).then((shown) => shown === title),
      role === undefined || textOf('WM_WINDOW_ROLE').then((played) => played === role),
    ])
    return fits.every(Boolean)
  } catch (error) {
    if (isGone(error)) return false
    throw error
  }
}

async function titleOf(x: Protocol, window: number): Promise<string> {
  const [name, oldName] = await Promise.all([
    x.getProperty(window, '_NET_WM_NAME'),
    x.getProperty(window, 'WM_NAME'),
  ])
  return name.length ? name.toString() : oldName.toString('latin1')
}

import type { X11Connection } from './connection'
import type { X11, X11WindowQuery } from './index'
import { createProtocol, isGone, type Protocol } from './protocol'

const ALL_WORKSPACES = 0xffffffff
/** "A pager or task bar asks": window managers then don't hold the request back as a stolen focus. */
const ON_BEHALF_OF_USER = 2
/** In the size hints: "the user chose the position", and "the position is that of the content, not the frame". */
const USER_POSITION = 1
const HAS_GRAVITY = 512
const STATIC_GRAVITY = 10
const SIZE_HINTS = 18
const INPUT_HINT = 1

/** What a window manager forgets while a window is hidden. */
interface Hidden {
  x: number
  y: number
  states: number[]
  desktop: number[]
}

export function createX11(connection: X11Connection): X11 {
  const x = createProtocol(connection)
  const hidden = new Map<number, Hidden>()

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

  const activate = async (window: number) => {
    await x.tellManager(window, '_NET_ACTIVE_WINDOW', [ON_BEHALF_OF_USER])
  }

  return {
    findWindow: (query) => findWindow(x, query),

    hide: (window) =>
      order(async () => {
        if (hidden.has(window)) return
        const [position, states, desktop] = await Promise.all([
          x.positionOf(window),
          x.getNumbers(window, '_NET_WM_STATE'),
          x.getNumbers(window, '_NET_WM_DESKTOP'),
        ])
        hidden.set(window, { ...position, states, desktop })
        x.unmap(window)
        x.tellWithdrawn(window)
      }),

    show: (window, { focus = true } = {}) =>
      order(async () => {
        const kept = hidden.get(window)
        hidden.delete(window)
        if (kept) {
          await x.setNumbers(window, '_NET_WM_STATE', 'ATOM', kept.states)
          if (kept.desktop[0] === ALL_WORKSPACES) {
            await x.setNumbers(window, '_NET_WM_DESKTOP', 'CARDINAL', kept.desktop)
          }
          await keepPosition(x, window)
          x.configure(window, [kept.x, kept.y])
        }
        // A user time of zero asks the window manager to leave the focus alone.
        if (!focus) await x.setNumbers(window, '_NET_WM_USER_TIME', 'CARDINAL', [0])
        x.map(window)
        if (focus) await activate(window)
      }),

    focus: (window) => order(() => activate(window)),

    raise: (window) => order(() => x.tellManager(window, '_NET_RESTACK_WINDOW', [ON_BEHALF_OF_USER, 0, 0])),

    setBounds: (window, { x: left, y: top, width, height }) =>
      order(async () => x.configure(window, [left, top, width, height])),

    setAbove: (window, on) => setState(window, '_NET_WM_STATE_ABOVE', on),
    setSkipTaskbar: (window, on) => setState(window, '_NET_WM_STATE_SKIP_TASKBAR', on),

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

async function keepPosition(x: Protocol, window: number): Promise<void> {
  const hints = await x.getNumbers(window, 'WM_NORMAL_HINTS')
  const [flags = 0, ...values] = hints.length === SIZE_HINTS ? hints : Array<number>(SIZE_HINTS).fill(0)
  const flagged = flags | USER_POSITION | HAS_GRAVITY
  await x.setNumbers(window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', [
    flagged,
    ...values.slice(0, -1),
    STATIC_GRAVITY,
  ])
}

/** Window managers put a frame around a window, so the program's own one lies up to two levels deeper. */
async function findWindow(x: Protocol, query: X11WindowQuery): Promise<number | null> {
  let level = [x.root]
  const fitting: number[] = []
  for (let depth = 0; depth < 3; depth++) {
    const children = await Promise.all(level.map((window) => x.childrenOf(window).catch(noneIfGone)))
    level = children.flat()
    const fits = await Promise.all(level.map((window) => isMatch(x, window, query)))
    fitting.push(...level.filter((_, i) => fits[i]))
  }
  return fitting.length ? Math.max(...fitting) : null
}

async function isMatch(x: Protocol, window: number, query: X11WindowQuery): Promise<boolean> {
  try {
    const [classes, pids, name, oldName] = await Promise.all([
      x.getProperty(window, 'WM_CLASS'),
      x.getNumbers(window, '_NET_WM_PID'),
      x.getProperty(window, '_NET_WM_NAME'),
      x.getProperty(window, 'WM_NAME'),
    ])
    if (classes.length === 0) return false // A frame or a helper, not a window of a program.
    const title = name.length ? name.toString() : oldName.toString('latin1')
    return (
      (query.pid === undefined || pids[0] === query.pid) &&
      (query.wmClass === undefined || classes.toString('latin1').split('\0').includes(query.wmClass)) &&
      (query.title === undefined || title === query.title)
    )
  } catch (error) {
    noneIfGone(error)
    return false
  }
}

function noneIfGone(error: unknown): number[] {
  if (isGone(error)) return []
  throw error
}

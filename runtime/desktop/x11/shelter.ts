import { setTimeout as delay } from 'node:timers/promises'

import type { X11Connection } from './connection'
import { isGone, type Point, type Protocol } from './protocol'

const [CREATED, DESTROYED, MAPPED, REPARENTED] = [16, 17, 19, 21]
/** Programs also make windows that nobody is to see, for the clipboard and the like. */
const LARGEST_HELPER = 10
/** A program describes its window right after making it, and long before showing it. */
const DESCRIPTION_MS = 500
const LOOK_MS = 3
const SHOWING_MS = 3_000

interface Found {
  window: number
  /** False when the window manager had it first. */
  isHidden: boolean
}

/**
 * Hides the window that a program makes and shows in one go: in between, it is moved into a window of ours that is
 * never on the screen. There it is shown without the window manager or the keyboard taking notice, and then it goes
 * back to where it came from, hidden like any other. The browser leaves 70 ms and more for it. Should we be busy for
 * that long, the window is seen for a moment.
 */
export function createShelter(connection: X11Connection, x: Protocol) {
  const shelter = connection.firstId
  let isBuilt = false

  const build = () => {
    if (isBuilt) return
    isBuilt = true
    x.createWindow(shelter)
    x.watchChildren(shelter, true)
  }

  const takeIn = (window: number, place: Point) => {
    // Should we end meanwhile, the server puts it back instead of ending it with ours.
    x.surviveUs(window, true)
    x.reparent(window, shelter, place)
  }

  const giveBack = async (window: number) => {
    const place = await x.positionOf(window)
    x.unmap(window)
    x.reparent(window, x.root, place)
    x.surviveUs(window, false)
  }

  /**
   * Answers the window that `open` brings forth, or null when none came. With a `ground` it is not hidden: it only gets
   * that colour before anybody sees it.
   */
  return async (
    isExpected: (window: number) => Promise<boolean>,
    open: () => Promise<void>,
    ground?: number,
  ): Promise<Found | null> => {
    const found = Promise.withResolvers<Found>()
    found.promise.catch(() => {}) // `open` may fail first.
    let guest: number | null = null
    let isOver = false

    const consider = async (window: number) => {
      for (let waited = 0; waited < DESCRIPTION_MS; waited += LOOK_MS) {
        if (waited > 0) await delay(LOOK_MS)
        const [fits, place, parent] = await Promise.all([
          isExpected(window),
          x.positionOf(window),
          x.parentOf(window),
        ])
        if (isOver || guest !== null) return
        if (!fits) continue
        if (ground !== undefined) {
          x.setGround(window, ground)
          isOver = true // Nothing else is to be watched while the page loads.
        }
        if (isOver || parent !== x.root) return found.resolve({ window, isHidden: false })
        guest = window
        return takeIn(window, place)
      }
    }

    /** The window manager was about to show it, and went on. */
    const lose = (window: number) => {
      guest = null
      found.resolve({ window, isHidden: false })
    }

    /** It may have had the window just before us: then the news of that comes late. */
    const checkLoss = async (window: number) => {
      if ((await x.parentOf(window)) !== shelter && window === guest) lose(window)
    }

    const listen = (event: Buffer) => {
      const kind = event.readUInt8(0) & 0x7f
      const window = event.readUInt32LE(8)
      if (kind === CREATED) {
        const isMenu = event.readUInt8(22) === 1
        if (isOver || guest !== null || isMenu || event.readUInt16LE(16) <= LARGEST_HELPER) return
        consider(window).catch((error) => {
          if (!isGone(error)) found.reject(error)
        })
      } else if (window !== guest) {
        return
      } else if (kind === MAPPED) {
        found.resolve({ window, isHidden: true })
      } else if (kind === DESTROYED) {
        lose(window)
      } else if (kind === REPARENTED && event.readUInt32LE(12) !== shelter) {
        checkLoss(window).catch((error) => {
          if (!isGone(error)) found.reject(error)
        })
      }
    }

    build()
    connection.onEvent(listen)
    x.watchChildren(x.root, true)
    try {
      await x.settled()
      await open()
      return await Promise.race([
        found.promise,
        delay(ground === undefined ? SHOWING_MS : 0, null, { ref: false }),
      ])
    } finally {
      isOver = true
      connection.onEvent(() => {})
      x.watchChildren(x.root, false)
      if (guest !== null) await giveBack(guest)
    }
  }
}

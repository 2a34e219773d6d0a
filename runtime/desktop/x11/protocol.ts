import { request, X11Error, type X11Connection } from './connection'

const BAD_WINDOW = 3
const BAD_DRAWABLE = 9

export interface Point {
  x: number
  y: number
}

/** The requests that this module uses, by their numbers in the protocol. */
export function createProtocol(connection: X11Connection) {
  const { ask, tell, root } = connection
  const atoms = new Map<string, Promise<number>>()

  const atom = (name: string): Promise<number> => {
    const known = atoms.get(name) ?? internAtom(name)
    atoms.set(name, known)
    return known
  }

  const internAtom = async (name: string) => {
    const length = Buffer.alloc(4)
    length.writeUInt16LE(Buffer.byteLength(name))
    return (await ask(request(16, 0, length, Buffer.from(name)))).readUInt32LE(8)
  }

  const getProperty = async (window: number, name: string): Promise<Buffer> => {
    const reply = await ask(request(20, 0, window, await atom(name), 0, 0, 0xffff))
    const unit = reply.readUInt8(1) / 8
    return reply.subarray(32, 32 + unit * reply.readUInt32LE(16))
  }

  return {
    root,
    atom,
    getProperty,

    /** The number by which an extension is asked; null where the server lacks it. */
    async extension(name: string): Promise<number | null> {
      const length = Buffer.from([name.length, 0, 0, 0])
      const reply = await ask(request(98, 0, length, Buffer.from(name)))
      return reply.readUInt8(8) ? reply.readUInt8(9) : null
    },

    async getNumbers(window: number, name: string): Promise<number[]> {
      const value = await getProperty(window, name)
      return Array.from({ length: Math.floor(value.length / 4) }, (_, i) => value.readUInt32LE(4 * i))
    },

    async setNumbers(window: number, name: string, type: string, values: number[]): Promise<void> {
      const format = 32
      tell(request(18, 0, window, await atom(name), await atom(type), format, values.length, ...values))
    },

    async setText(window: number, name: string, text: string): Promise<void> {
      const bytes = Buffer.from(text)
      const format = 8
      tell(request(18, 0, window, await atom(name), await atom('UTF8_STRING'), format, bytes.length, bytes))
    },

    async deleteProperty(window: number, name: string): Promise<void> {
      tell(request(19, 0, window, await atom(name)))
    },

    /** Where the window's content stands on the screen. */
    async positionOf(window: number): Promise<Point> {
      const reply = await ask(request(40, 0, window, root, 0))
      return { x: reply.readInt16LE(12), y: reply.readInt16LE(14) }
    },

    async parentOf(window: number): Promise<number> {
      return (await ask(request(15, 0, window))).readUInt32LE(12)
    },

    /** A window that serves others as a parent and that window managers leave alone. */
    createWindow(window: number): void {
      const place = Buffer.alloc(12)
      ;[0, 0, 1, 1, 0, 0].forEach((value, i) => place.writeUInt16LE(value, 2 * i))
      tell(request(1, 0, window, root, place, 0, OVERRIDE_REDIRECT, 1))
    },

    /** What the window shows where its program has drawn nothing yet. */
    setGround: (window: number, color: number) => tell(request(2, 0, window, BACK_PIXEL, color)),

    map: (window: number) => tell(request(8, 0, window)),
    unmap: (window: number) => tell(request(10, 0, window)),

    reparent(window: number, parent: number, { x, y }: Point): void {
      const place = Buffer.alloc(4)
      place.writeInt16LE(x)
      place.writeInt16LE(y, 2)
      tell(request(7, 0, window, parent, place))
    },

    /** Whether a window inside one of ours outlives this connection. */
    surviveUs: (window: number, on: boolean) => tell(request(6, on ? 0 : 1, window)),

    /** Sends events about the making, showing and moving of the windows inside this one. */
    watchChildren: (window: number, on: boolean) =>
      tell(request(2, 0, window, EVENT_MASK, on ? SUBSTRUCTURE_NOTIFY : 0)),

    /** Values in the order x, y, width, height; the ones left out stay. */
    configure(window: number, values: (number | undefined)[]): void {
      const mask = values.reduce<number>(
        (bits, value, i) => (value === undefined ? bits : bits | (1 << i)),
        0,
      )
      tell(request(12, 0, window, mask, ...values.filter((value) => value !== undefined)))
    },

    /** Asks the window manager, which listens on the root window. */
    async tellManager(window: number, message: string, values: number[]): Promise<void> {
      const event = Buffer.alloc(32)
      event.writeUInt8(33)
      event.writeUInt8(32, 1)
      event.writeUInt32LE(window, 4)
      event.writeUInt32LE(await atom(message), 8)
      values.forEach((value, i) => event.writeUInt32LE(value >>> 0, 12 + 4 * i))
      tell(request(25, 0, root, MANAGER_EVENTS, event))
    },

    /** The second half of hiding: the window manager forgets a window only after this notice. */
    tellWithdrawn(window: number): void {
      const event = Buffer.alloc(32)
      event.writeUInt8(18)
      event.writeUInt32LE(root, 4)
      event.writeUInt32LE(window, 8)
      tell(request(25, 0, root, MANAGER_EVENTS, event))
    },

    /** To the program that owns the window, in place of the server's own notice. */
    tellUnfocused(window: number): void {
      const event = Buffer.alloc(32)
      event.writeUInt8(10)
      event.writeUInt8(NONLINEAR, 1)
      event.writeUInt32LE(window, 4)
      tell(request(25, 0, window, 0, event))
    },

    /** Resolves when the server has carried out everything told before. */
    async settled(): Promise<void> {
      await ask(request(43, 0))
    },
  }
}

/** The keyboard goes to a window that is neither around this one nor in it. */
const NONLINEAR = 3
const OVERRIDE_REDIRECT = 0x200
const BACK_PIXEL = 2
const EVENT_MASK = 0x800
const SUBSTRUCTURE_NOTIFY = 0x80000
/** Substructure redirect and notify. */
const MANAGER_EVENTS = 0x180000

export type Protocol = ReturnType<typeof createProtocol>

export const isGone = (error: unknown): boolean =>
  error instanceof X11Error && (error.code === BAD_WINDOW || error.code === BAD_DRAWABLE)

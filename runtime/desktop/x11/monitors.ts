import type { Display, Rectangle } from '../../types'
import { request, type X11Connection } from './connection'
import { createProtocol, type Point } from './protocol'

/** Dots per inch at which the desktop draws in its normal size. */
const NORMAL_DPI = 96
const SCREEN_CHANGED = 1
/** The browser draws in sizes that are so many parts of the normal one. */
const SCALE_STEPS = 64

export interface Monitors {
  read(): Promise<Display[]>
  readPointer(): Promise<Point>
  /** How large the browser draws. It heeds more settings than we know; true when that is news. */
  learnScale(scale: number): boolean
  /** A monitor was added, removed or moved. */
  onChanged(listener: () => void): void
}

/** The monitors as the RandR extension knows them, in the units of the browser: pixels divided by the scale. */
export async function createMonitors(connection: X11Connection): Promise<Monitors> {
  const x = createProtocol(connection)
  const { ask, tell, root } = connection
  const name = Buffer.from('RANDR')
  const length = Buffer.from([name.length, 0, 0, 0])
  const extension = await ask(request(98, 0, length, name))
  const [code, firstEvent] = [extension.readUInt8(9), extension.readUInt8(10)]
  await ask(request(code, 0, 1, 5))

  let learnt: number | undefined
  const scaleFactor = async () => {
    if (learnt) return learnt
    const resources = (await x.getProperty(root, 'RESOURCE_MANAGER')).toString('latin1')
    const dpi = Number(/^Xft\.dpi:\s*([\d.]+)/m.exec(resources)?.[1] ?? NORMAL_DPI)
    return toSteps(Math.max(1, dpi / NORMAL_DPI)) * (Number(process.env.GDK_SCALE) || 1)
  }

  return {
    async readPointer() {
      const [reply, scale] = await Promise.all([ask(request(38, 0, root)), scaleFactor()])
      return { x: reply.readInt16LE(16) / scale, y: reply.readInt16LE(18) / scale }
    },

    learnScale(scale) {
      const isNews = learnt !== toSteps(scale)
      learnt = toSteps(scale)
      return isNews
    },

    async read() {
      const [reply, scale, workArea] = await Promise.all([
        ask(request(code, 42, root, 1)),
        scaleFactor(),
        x.getNumbers(root, '_NET_WORKAREA'),
      ])
      const inUnits = (area: Rectangle): Rectangle => ({
        x: Math.round(area.x / scale),
        y: Math.round(area.y / scale),
        width: Math.round(area.width / scale),
        height: Math.round(area.height / scale),
      })
      const displays: Display[] = []
      for (let offset = 32, left = reply.readUInt32LE(12); left > 0; left--) {
        const bounds = {
          x: reply.readInt16LE(offset + 8),
          y: reply.readInt16LE(offset + 10),
          width: reply.readUInt16LE(offset + 12),
          height: reply.readUInt16LE(offset + 14),
        }
        displays.push({
          id: String(reply.readUInt32LE(offset)),
          bounds: inUnits(bounds),
          workArea: inUnits(withoutPanels(bounds, workArea)),
          scaleFactor: scale,
          isPrimary: reply.readUInt8(offset + 4) === 1,
        })
        offset += 24 + 4 * reply.readUInt16LE(offset + 6)
      }
      return displays
    },

    onChanged(listener) {
      tell(request(code, 4, root, SCREEN_CHANGED))
      connection.onEvent((event) => {
        if ((event.readUInt8(0) & 0x7f) === firstEvent) listener()
      })
    },
  }
}

const toSteps = (scale: number): number => Math.round(scale * SCALE_STEPS) / SCALE_STEPS

/** The window manager tells one work area for all monitors together; each gets its share. */
function withoutPanels(monitor: Rectangle, [x, y, width, height]: number[]): Rectangle {
  if (x === undefined || y === undefined || !width || !height) return monitor
  const left = Math.max(monitor.x, x)
  const top = Math.max(monitor.y, y)
  const right = Math.min(monitor.x + monitor.width, x + width)
  const bottom = Math.min(monitor.y + monitor.height, y + height)
  return right > left && bottom > top
    ? { x: left, y: top, width: right - left, height: bottom - top }
    : monitor
}

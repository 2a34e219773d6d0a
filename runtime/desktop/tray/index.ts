import { Emitter } from '../../emitter'
import { reportError } from '../../errors'
import type { Tray, TrayOptions } from '../../types'
import { connectDBus, type DBus } from '../dbus/index'
import { isHeadless } from '../presence'
import { createMenu } from './menu'
import { readIcon } from './readIcon'

const WATCHER = {
  destination: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
}
const ITEM = 'org.kde.StatusNotifierItem'
const ITEM_PATH = '/StatusNotifierItem'
const MENU_PATH = '/MenuBar'
const DAEMON = { path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }

/** An icon among those of the desktop; so far only Linux desktops can show one. One at a time. */
export function createTray(options: TrayOptions): Tray {
  const events = new Emitter<{ changed: undefined }>()
  const menu = createMenu(options.menu)
  const stops: (() => void)[] = []
  let isShown = false
  let isRemoved = false

  const setShown = (next: boolean) => {
    if (next === isShown || isRemoved) return
    isShown = next
    events.emit('changed', undefined)
  }

  /** The desktop's list may be there without anybody who shows it. */
  const announce = async (bus: DBus) => {
    const properties = { ...WATCHER, interface: 'org.freedesktop.DBus.Properties', member: 'Get' }
    const hasHost = [WATCHER.interface, 'IsStatusNotifierHostRegistered']
    try {
      await bus.call({ ...WATCHER, member: 'RegisterStatusNotifierItem' }, 's', [bus.name])
      const [isThere] = await bus.call(properties, 'ss', hasHost)
      setShown(isThere === true)
    } catch {
      setShown(false) // No such list on this desktop, or not yet: its coming is a signal.
    }
  }

  const start = async () => {
    const bus = process.platform === 'linux' && !isHeadless() ? await connectDBus() : null
    if (!bus || isRemoved) return
    const icon = await readIcon(options.icon)
    stops.push(
      bus.serve(ITEM_PATH, {
        [ITEM]: {
          properties: () => ({
            Category: ['s', 'ApplicationStatus'],
            Id: ['s', options.title],
            Title: ['s', options.title],
            Status: ['s', 'Active'],
            IconName: ['s', ''],
            IconPixmap: ['a(iiay)', [icon]],
            ToolTip: ['(sa(iiay)ss)', ['', [], options.title, '']],
            ItemIsMenu: ['b', false],
            Menu: ['o', MENU_PATH],
          }),
          methods: {
            Activate: () => options.onClick(),
            SecondaryActivate: () => options.onClick(),
            ContextMenu: () => {},
            Scroll: () => {},
          },
        },
      }),
      bus.serve(MENU_PATH, menu.interfaces),
    )
    menu.onChanged = (revision) =>
      bus.emit({ path: MENU_PATH, interface: menu.name, member: 'LayoutUpdated' }, 'ui', [revision, 0])
    const again = () => void announce(bus)
    const hostSignal = (member: string) =>
      bus.onSignal({ path: WATCHER.path, interface: WATCHER.interface, member }, again)
    stops.push(
      await bus.onSignal({ ...DAEMON, member: 'NameOwnerChanged', about: WATCHER.destination }, again),
      await hostSignal('StatusNotifierHostRegistered'),
      await hostSignal('StatusNotifierHostUnregistered'),
    )
    void bus.closed.then(() => setShown(false))
    if (isRemoved) return stop()
    await announce(bus)
  }

  const stop = () => {
    for (const end of stops.splice(0)) end()
  }

  const settled = start().catch((error) => reportError(error, 'putting an icon into the tray'))

  return {
    get isShown() {
      return isShown
    },
    settled,
    onShownChanged: (listener) => events.on('changed', listener),
    setMenu: (items) => menu.set(items),
    remove() {
      isRemoved = true
      isShown = false
      stop()
    },
  }
}

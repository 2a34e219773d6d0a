import path from 'node:path'

import { beforeAll, expect, it, vi } from 'vitest'

import { startBus, whyNoBus } from '../../fixtures/bus'
import { openDBus } from '../dbus/index'
import { createTray } from './index'

beforeAll(() => (whyNoBus ? undefined : startBus()))

const WATCHER = 'org.kde.StatusNotifierWatcher'
const DAEMON = { destination: 'org.freedesktop.DBus', path: '/', interface: 'org.freedesktop.DBus' }
const icon = path.resolve('resources/icon.png')

it.skipIf(whyNoBus)('is there as long as a panel shows it, and does what is chosen in its menu', async () => {
  const onClick = vi.fn()
  const choose = vi.fn()
  const tray = createTray({ title: 'Test', icon, onClick, menu: [] })
  const onShown = vi.fn(() => tray.isShown)
  tray.onShownChanged(onShown)
  tray.setMenu([{ label: 'Show' }, {}, { label: 'a_b', isChecked: true, onClick: choose }])

  const panel = (await openDBus())!
  let item = ''
  panel.serve('/StatusNotifierWatcher', {
    [WATCHER]: {
      properties: () => ({ IsStatusNotifierHostRegistered: ['b', true] }),
      methods: { RegisterStatusNotifierItem: (name: string) => void (item = name) },
    },
  })
  await panel.call({ ...DAEMON, member: 'RequestName' }, 'su', [WATCHER, 0])
  await vi.waitFor(() => expect(onShown).toHaveLastReturnedWith(true))

  const ask = { destination: item, path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' }
  const properties = 'org.freedesktop.DBus.Properties'
  const [pixmap] = await panel.call({ ...ask, interface: properties, member: 'Get' }, 'ss', [
    ask.interface,
    'IconPixmap',
  ])
  const [[width, height, pixels]] = pixmap as [[number, number, number[]]]
  const middle = 4 * (width * (height / 2) + width / 2)
  expect(pixels.slice(0, 4)).toEqual([0, 0, 0, 0])
  expect(pixels.slice(middle, middle + 4)).toMatchObject({ 0: 255 })
  await panel.call({ ...ask, member: 'Activate' }, 'ii', [0, 0])
  expect(onClick).toHaveBeenCalledOnce()

  const menu = { destination: item, path: '/MenuBar', interface: 'com.canonical.dbusmenu' }
  const [, layout] = await panel.call({ ...menu, member: 'GetLayout' }, 'iias', [0, -1, []])
  const [, , items] = layout as [number, unknown, [number, [string, unknown][], unknown[]][]]
  expect(items.map(([, details]) => Object.fromEntries(details))).toMatchObject([
    { label: 'Show' },
    { type: 'separator' },
    { label: 'a__b', 'toggle-state': 1 },
  ])
  await panel.call({ ...menu, member: 'Event' }, 'isvu', [3, 'clicked', ['s', ''], 0])
  expect(choose).toHaveBeenCalledOnce()

  await panel.call({ ...DAEMON, member: 'ReleaseName' }, 's', [WATCHER])
  await vi.waitFor(() => expect(onShown).toHaveLastReturnedWith(false))
})

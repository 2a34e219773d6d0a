import { beforeAll, describe, expect, it, vi } from 'vitest'

import { startBus, whyNoBus } from '../../fixtures/bus'
import { startDisplay, user, whyNoDisplay } from '../../fixtures/display'
import type { GlobalShortcut } from '../../types'
import { connectDBus, type Variant } from '../dbus/index'
import { createGrabs } from './grabs'
import { globalShortcuts } from './index'

const shortcut = (accelerator: string, onPressed = () => {}): GlobalShortcut => ({
  id: accelerator,
  description: 'Does something',
  accelerator,
  onPressed,
})

describe.skipIf(whyNoDisplay)('on X11', () => {
  beforeAll(startDisplay)

  it('hears its keys from anywhere, and says which ones it can not have', async () => {
    const other = await createGrabs(process.env.DISPLAY!, { onClose() {}, onKeyboardChange() {} })
    await other.set([shortcut('CommandOrControl+Alt+T')])

    const pressed = vi.fn()
    const wishes = ['CommandOrControl+Shift+Space', 'CommandOrControl+Alt+T', 'Shift+Nothing']
    const answers = await globalShortcuts.set(wishes.map((keys) => shortcut(keys, () => pressed(keys))))
    expect([...answers.values()].map(({ state }) => state)).toEqual(['active', 'refused', 'unsupported'])
    user('key', 'ctrl+shift+space')
    user('key', 'Num_Lock', 'ctrl+shift+space')
    await vi.waitFor(() => expect(pressed.mock.calls).toEqual([[wishes[0]], [wishes[0]]]))

    await globalShortcuts.set([])
    expect(await other.set([shortcut(wishes[0]!)])).toEqual(new Map([[wishes[0], { state: 'active' }]]))
  })
})

describe.skipIf(whyNoBus)('on Wayland', () => {
  beforeAll(async () => {
    const end = await startBus()
    vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
    return () => {
      vi.unstubAllEnvs()
      end()
    }
  })

  it('leaves the choice to the person, whom the portal asks', async () => {
    const wish = shortcut('CommandOrControl+Shift+E', vi.fn())
    expect(await globalShortcuts.set([wish])).toEqual(new Map([[wish.id, { state: 'unsupported' }]]))

    const desktop = (await connectDBus())!
    const path = '/org/freedesktop/portal/desktop'
    const portal = 'org.freedesktop.portal.GlobalShortcuts'
    const session = `${path}/session/1`
    type Options = [name: string, value: string][]
    const respond = (caller: string, options: Options, results: object): Variant[] => {
      const token = new Map(options).get('handle_token')
      const request = `${path}/request/${caller.slice(1).replaceAll('.', '_')}/${token}`
      const response = { path: request, interface: 'org.freedesktop.portal.Request', member: 'Response' }
      desktop.emit(response, 'ua{sv}', [0, results])
      return [['o', request]]
    }
    const asked = vi.fn()
    desktop.serve(path, {
      [portal]: {
        methods: {
          CreateSession: (options: Options, caller: string) =>
            respond(caller, options, { session_handle: ['s', session] }),
          BindShortcuts(
            _session: string,
            wishes: unknown,
            _window: string,
            options: Options,
            caller: string,
          ) {
            asked(wishes)
            const granted = [[wish.id, { trigger_description: ['s', 'Ctrl+Shift+F'] }]]
            return respond(caller, options, { shortcuts: ['a(sa{sv})', granted] })
          },
        },
      },
    })
    const bus = { destination: 'org.freedesktop.DBus', path: '/', interface: 'org.freedesktop.DBus' }
    await desktop.call({ ...bus, member: 'RequestName' }, 'su', ['org.freedesktop.portal.Desktop', 0])

    const refused = shortcut('Alt+X')
    const answers = await globalShortcuts.set([wish, refused])
    expect([...answers.values()]).toEqual([{ state: 'active', keys: 'Ctrl+Shift+F' }, { state: 'refused' }])
    expect(asked.mock.calls[0]![0]).toContainEqual([
      wish.id,
      [
        ['description', 'Does something'],
        ['preferred_trigger', 'CTRL+SHIFT+e'],
      ],
    ])
    const activated = { path, interface: portal, member: 'Activated' }
    desktop.emit(activated, 'osta{sv}', [session, wish.id, 1n, {}])
    await vi.waitFor(() => expect(wish.onPressed).toHaveBeenCalledOnce())
  })
})

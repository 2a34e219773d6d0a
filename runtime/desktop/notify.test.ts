import { beforeAll, describe, expect, it, vi } from 'vitest'

import { startBus, whyNoBus } from '../fixtures/bus'
import { connectDBus, type DBus } from './dbus/index'
import { desktop } from './desktop'

describe.skipIf(whyNoBus)('notices over the session bus', () => {
  let bus: DBus
  beforeAll(async () => {
    const end = await startBus()
    bus = (await connectDBus())!
    return end
  })

  it('tells of the click on the right one, and shows text as it is', async () => {
    const path = '/org/freedesktop/Notifications'
    const service = 'org.freedesktop.Notifications'
    const shown: unknown[][] = []
    bus.serve(path, {
      [service]: {
        methods: {
          GetCapabilities: () => [['as', ['body', 'body-markup']]],
          Notify: (...values) => [['u', shown.push(values)]],
        },
      },
    })
    const daemon = { destination: 'org.freedesktop.DBus', path: '/', interface: 'org.freedesktop.DBus' }
    await bus.call({ ...daemon, member: 'RequestName' }, 'su', [service, 0])

    const clicked: string[] = []
    for (const title of ['first', 'second ✓']) {
      await desktop.notify({ title, body: '1 < 2 & 3', onClick: () => clicked.push(title) })
    }
    expect(shown[1]).toMatchObject({ 3: 'second ✓', 4: '1 &lt; 2 &amp; 3', 5: ['default', 'Open'] })
    bus.emit({ path, interface: service, member: 'NotificationClosed' }, 'uu', [1, 2])
    bus.emit({ path, interface: service, member: 'ActionInvoked' }, 'us', [1, 'default'])
    bus.emit({ path, interface: service, member: 'ActionInvoked' }, 'us', [2, 'default'])
    await vi.waitFor(() => expect(clicked).toEqual(['second ✓']))
  })

  it('says what is wrong with a call', async () => {
    const nobody = { destination: bus.name, path: '/', interface: 'no.body', member: 'Ask' }
    await expect(bus.call(nobody)).rejects.toThrow('UnknownMethod')
    await expect(bus.call({ ...nobody, destination: 'no.body' })).rejects.toThrow('ServiceUnknown')
  })
})

import { WindowManager } from '../../services/windows/WindowManager'
import { WindowType } from '../../services/windows/windowTypes'
import { DbService } from '../db/DbService'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import type { FakeWindow } from '@tests/support/fakeWindow'
import { testApp } from '@tests/support/testApp'
import { expect, it } from 'vitest'

import { topicService } from '../topic/TopicService'

it('tells every window what is out of date, once it is stored', async () => {
  await using app = await testApp({ services: { DbService, WindowManager } })
  const open = () => {
    const manager = app.get('WindowManager')
    return manager.getWindow(manager.open(WindowType.SubWindow)) as FakeWindow
  }
  const windows = [open(), open()]
  const { id } = topicService.create({ name: 'Weather' })
  const effects = [
    { endpoint: '/topics', kind: 'membership', entityIds: [id] },
    { endpoint: '/topics/latest', kind: 'membership' },
    { endpoint: '/topics/:topicId', entityIds: [id] },
  ]
  for (const { page } of windows) expect(page.sent).toContainEqual([IpcChannel.DataApi_DataChanged, effects])
  expect(() => topicService.update('nobody', { name: 'x' })).toThrow('not found')
  expect(windows[0]!.page.sent).toHaveLength(1)
})

import { IpcChannel } from '@shared/ipc/channels'
import type { FakeWindow } from '@tests/support/fakeWindow'
import { testApp } from '@tests/support/testApp'
import { expect, it } from 'vitest'

import { WindowManager } from '../../services/windows/WindowManager'
import { WindowType } from '../../services/windows/windowTypes'
import { DbService } from '../db/DbService'
import { fileEntryService } from '../file/FileEntryService'

it('tells the windows once of all files that come in one go, and again of the next', async () => {
  await using app = await testApp({ services: { DbService, WindowManager } })
  const manager = app.get('WindowManager')
  const { page } = manager.getWindow(manager.open(WindowType.SubWindow)) as FakeWindow
  const notice = (entityIds: string[]) => [
    IpcChannel.DataApi_DataChanged,
    ['/files/entries', '/files/entries/stats', '/files/entries/:id'].map((endpoint) => ({
      endpoint,
      entityIds,
    })),
  ]
  const add = (id: string) =>
    fileEntryService.create({ origin: 'internal', id, name: id, ext: null, size: 0, cleanupPolicy: 'manual' })

  add('a')
  add('b')
  fileEntryService.update('a', { name: 'c' })
  await Promise.resolve()
  expect(page.sent).toEqual([notice(['a', 'b'])])
  fileEntryService.withWriteTx((tx) => fileEntryService.deleteTx(tx, 'a'))
  await Promise.resolve()
  expect(page.sent).toEqual([notice(['a', 'b']), notice(['a'])])
})

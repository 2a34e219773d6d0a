import { IpcChannel } from '@shared/ipc/IpcChannel'
import type { FakeWindow } from '@tests/support/fakeWindow'
import { testApp } from '@tests/support/testApp'
import { expect, it } from 'vitest'

import { WindowManager } from '../../services/windows/WindowManager'
import { WindowType } from '../../services/windows/windowTypes'
import { DbService } from '../db/DbService'
import { assistantDataService } from '../assistant/AssistantDataService'
import { fileEntryService } from '../file/FileEntryService'
import { messageService } from '../message/MessageService'
import { modelService } from '../model/ModelService'
import { providerService } from '../provider/ProviderService'
import { PreferenceService } from '../PreferenceService'
import { topicService } from '../topic/TopicService'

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

it('tells the windows of an assistant that loses its model', async () => {
  await using app = await testApp({ services: { DbService, WindowManager } })
  const manager = app.get('WindowManager')
  providerService.create({ providerId: 'mine', name: 'Mine' })
  modelService.create([{ dto: { providerId: 'mine', modelId: 'a' } }])
  const { id } = assistantDataService.create({ name: 'Anna', modelId: 'mine::a' })
  const { page } = manager.getWindow(manager.open(WindowType.SubWindow)) as FakeWindow
  modelService.delete('mine', 'a')
  expect(page.sent.flat(2)).toContainEqual({ endpoint: '/assistants', kind: 'projection', entityIds: [id] })
})

it('empties the settings whose model is deleted, and no others', async () => {
  await using app = await testApp({ services: { DbService, PreferenceService } })
  providerService.create({ providerId: 'mine', name: 'Mine' })
  modelService.create([
    { dto: { providerId: 'mine', modelId: 'a' } },
    { dto: { providerId: 'mine', modelId: 'b' } },
  ])
  const preferences = app.get('PreferenceService')
  await preferences.set('feature.paintings.default_model_id', 'mine::a')
  await preferences.set('topic.naming.model_id', 'mine::b')
  modelService.delete('mine', 'a')
  expect(preferences.get('feature.paintings.default_model_id')).toBeNull()
  expect(preferences.get('topic.naming.model_id')).toBe('mine::b')
})

it('tells the windows that a conversation has begun, since those that are empty are deleted without a question', async () => {
  await using app = await testApp({ services: { DbService, WindowManager } })
  const manager = app.get('WindowManager')
  const { id } = topicService.create({})
  const { page } = manager.getWindow(manager.open(WindowType.SubWindow)) as FakeWindow
  const notice = { endpoint: '/topics', kind: 'projection', entityIds: [id] }
  const say = () => {
    page.sent.length = 0
    messageService.create(id, { role: 'user', data: { parts: [] } })
    return page.sent.flat(2)
  }
  expect(say()).toContainEqual(notice)
  expect(say()).not.toContainEqual(notice)
})

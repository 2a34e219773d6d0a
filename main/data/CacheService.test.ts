import { messages } from '@runtime'
import type { StreamStatus } from '@shared/data/cache'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { FakeWindow } from '@tests/support/fakeWindow'
import { testApp, type TestApp } from '@tests/support/testApp'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { application } from '../core/application'
import { CacheService } from './CacheService'

const services = { CacheService }
let app: TestApp<typeof services>
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  app = await testApp({ services })
})
afterEach(async () => {
  await app.stop()
  vi.useRealTimers()
})

const cache = () => app.get('CacheService')

async function openPage(address = pathToFileURL(join(application.getPath('app.root'), 'index.html')).href) {
  const { page } = new FakeWindow()
  page.url = address
  const pulled = await messages.request(page.messageEvent(), IpcChannel.Cache_GetAllShared, [])
  const send = (message: unknown) => messages.deliver(page.messageEvent(), IpcChannel.Cache_Sync, [message])
  return { page, pulled, send }
}

describe('the shared tier', () => {
  const KEY = 'feature.binary.latest_versions'

  it('sends changes alone, and an equal value only for its new end', async () => {
    const changed = vi.fn()
    cache().subscribeShared(KEY, changed)
    cache().setShared(KEY, { uv: '1' })
    const { page, pulled } = await openPage()
    expect(pulled).toEqual({ [KEY]: { value: { uv: '1' } } })

    cache().setShared(KEY, { uv: '1' })
    expect(page.sent).toEqual([])
    cache().setShared(KEY, { uv: '1' }, 1000)
    const entry = { type: 'shared', key: KEY, value: { uv: '1' }, expireAt: Date.now() + 1000 }
    expect(page.sent).toEqual([[IpcChannel.Cache_Sync, entry]])
    expect(changed).toHaveBeenCalledTimes(1)

    vi.advanceTimersByTime(1000)
    expect(cache().getShared(KEY)).toEqual({ uv: '1' })
    vi.advanceTimersByTime(1)
    expect(cache().getShared(KEY)).toBeUndefined()
    expect(cache().deleteShared(KEY)).toBe(true)
    expect(page.sent).toHaveLength(1)

    cache().setShared(KEY, { uv: '1' })
    expect(page.sent).toHaveLength(2)
    cache().deleteShared(KEY)
    expect(page.sent[2]).toEqual([IpcChannel.Cache_Sync, { type: 'shared', key: KEY }])
    expect(changed.mock.calls.map(([value]) => value)).toEqual([{ uv: '1' }, { uv: '1' }, undefined])
  })

  it("passes a window's change to the others and to listeners, not back", async () => {
    const [one, two] = [await openPage(), await openPage()]
    const changed = vi.fn()
    cache().subscribeShared('topic.stream.statuses.${topicId}', changed)
    const message = { type: 'shared', key: 'topic.stream.statuses.t-1', value: { status: 'done' } }
    one.send(message)
    expect(cache().getShared('topic.stream.statuses.t-1')).toEqual({ status: 'done' })
    expect(changed).toHaveBeenCalledExactlyOnceWith({ status: 'done' }, undefined, message.key)
    expect(two.page.sent).toEqual([[IpcChannel.Cache_Sync, message]])
    expect(one.page.sent).toEqual([])

    const persist = { type: 'persist', key: 'window.bounds', value: 'theirs' }
    two.send(persist)
    expect(one.page.sent).toEqual([[IpcChannel.Cache_Sync, persist]])
    expect(cache().getPersist('window.bounds')).toEqual({})
  })

  it('has nothing for foreign pages', async () => {
    await expect(openPage('https://example.com/')).rejects.toThrow(
      'Rejected cache request from untrusted sender: Cache_GetAllShared',
    )
    const { page } = new FakeWindow()
    page.url = 'https://example.com/'
    messages.deliver(page.messageEvent(), IpcChannel.Cache_Sync, [{ type: 'shared', key: KEY, value: 1 }])
    expect(cache().getShared(KEY)).toBeUndefined()
  })

  it('tells listeners of a key before those of its family, and goes on when one fails', () => {
    const calls: string[] = []
    const status = { status: 'done', turnId: 't', activeExecutions: [], awaitingApprovalAnchors: [] }
    cache().subscribeShared('topic.stream.statuses.${id}', () => calls.push('family'))
    cache().subscribeShared('topic.stream.statuses.a', () => {
      calls.push('key')
      throw new Error('listener')
    })
    for (const id of ['a', 'a.b', ''])
      cache().setShared(`topic.stream.statuses.${id}`, status as StreamStatus)
    expect(calls).toEqual(['key', 'family'])
  })
})

describe('the file', () => {
  const file = () => application.getPath('app.userdata.data', 'cache.json')
  const bounds = { main: { x: 1, y: 2, width: 3, height: 4 } } as never

  it('keeps its values over a restart, written a moment later or at the end', async () => {
    cache().setPersist('window.bounds', bounds)
    expect(() => readFileSync(file())).toThrow('ENOENT')
    vi.advanceTimersByTime(300)
    expect(JSON.parse(readFileSync(file(), 'utf8'))['window.bounds']).toEqual(bounds)
    cache().setPersist('internal.persist_probe', 7)
    await app.restart()
    expect(cache().getPersist('window.bounds')).toEqual(bounds)
    expect(cache().getPersist('internal.persist_probe')).toBe(7)
  })

  it.each([
    ['that is damaged', '{"window.bounds": {"ma', {}],
    ['of another form', '[1, 2]', {}],
    ['with empty values', '{"window.bounds": null}', {}],
    ['with unknown keys', JSON.stringify({ 'window.bounds': bounds, stranger: 1 }), bounds],
  ])('%s does no harm', async (_, content, expected) => {
    writeFileSync(file(), content)
    await app.restart()
    expect(cache().getPersist('window.bounds')).toEqual(expected)
    cache().flushPersistForBackup()
    const stored = JSON.parse(readFileSync(file(), 'utf8'))
    expect(stored).toMatchObject({ 'window.bounds': expected })
    expect(stored).not.toHaveProperty('stranger')
  })
})

it('forgets its own values when their time is over', () => {
  cache().set('short', null, 1000)
  cache().set('long', 'value')
  vi.advanceTimersByTime(1000)
  expect(cache().has('short')).toBe(true)
  vi.advanceTimersByTime(60_000)
  expect([cache().has('short'), cache().get('long')]).toEqual([false, 'value'])
})

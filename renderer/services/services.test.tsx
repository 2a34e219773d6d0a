import { mainProcess } from '@renderer/services/testing'

import { describe, expect, it, vi } from 'vitest'

import { AsyncInitializer } from './AsyncInitializer'
import { DataApiDevtools } from './dataApi/DataApiDevtools'
import { MAX_ARRAY_LENGTH, MAX_STRING_LENGTH, sanitizeValue } from './dataApi/sanitizeValue'
import { EventEmitter } from './EventEmitter'
import { ipcApi } from './ipcApi'
import { LoggerService } from './LoggerService'

it('hands warnings to the main process, with whatever can travel of their values', () => {
  const logger = new LoggerService().initWindowSource('Worker').withContext('Here')
  logger.info('stays')
  logger.warn('goes', { a: 1 })
  const write = vi.spyOn(window.api.log, 'write').mockImplementationOnce(() => {
    throw new TypeError("A function can't be sent in a message")
  })
  logger.error('goes too', new Error('boom'), { onClick: () => {} })
  expect(mainProcess.logged).toMatchObject([
    { level: 'warn', source: 'Worker', context: 'Here', message: 'goes', values: [{ a: 1 }] },
    { level: 'error', message: 'goes too', values: [{ message: 'boom' }, {}] },
  ])
  write.mockRestore()
})

describe('a route', () => {
  it('answers its data, or fails as the main process says', async () => {
    mainProcess.answer('window.is_maximized', () => false)
    expect(await ipcApi.request('window.is_maximized')).toBe(false)
    await expect(ipcApi.request('window.close')).rejects.toMatchObject({ code: 'ROUTE_NOT_FOUND' })
  })

  it.each([null, 7, 'ok', {}])('that answers %j is out of order', async (reply) => {
    vi.spyOn(window.api.ipcApi, 'request').mockResolvedValueOnce(reply as never)
    await expect(ipcApi.request('window.close')).rejects.toMatchObject({
      code: 'INTERNAL',
      message: 'IpcApi returned a malformed result',
    })
  })
})

it('lets no listener of an event stop the others', async () => {
  const heard = vi.fn()
  const stop = EventEmitter.on('TEST', () => Promise.reject(new Error('deaf')))
  EventEmitter.on<number>('TEST', heard)
  const sent = EventEmitter.emit('TEST', 1)
  expect(heard).not.toHaveBeenCalled()
  await sent
  stop()
  expect([heard.mock.calls, EventEmitter.listenerCount('TEST')]).toEqual([[[1]], 1])
})

it('starts an expensive module once, for better or worse', async () => {
  const start = vi.fn((size: number) => Promise.reject(new Error(`no room for ${size}`)))
  const module = new AsyncInitializer(start)
  await expect(Promise.all([module.get(1), module.get(2)])).rejects.toThrow('no room for 1')
  await expect(module.get(3)).rejects.toThrow('no room for 1')
  expect(start).toHaveBeenCalledOnce()
})

describe('the record of requests', () => {
  const record = (devtools: DataApiDevtools) => {
    devtools.recordStart({ id: '1', method: 'GET', path: '/topics' })
    devtools.recordSuccess({ requestId: '1', response: { id: '1', status: 200, data: { name: 'secret' } } })
    devtools.recordStart({ id: '2', method: 'PATCH', path: '/topics/7' })
    devtools.recordError({ requestId: '2', status: 404, error: new Error('secret') })
    return devtools.snapshotSummaryEvents()
  }

  it('holds what was said only when somebody asks for it', () => {
    const silent = record(new DataApiDevtools())
    expect(JSON.stringify(silent)).not.toContain('secret')
    expect(silent).toMatchObject([
      { path: '/topics', state: 'success', status: 200, clientDuration: expect.any(Number) as number },
      { path: '/topics/7', state: 'error', error: { message: '<payload capture disabled>' } },
    ])
    const devtools = new DataApiDevtools()
    devtools.capturePayloads = true
    expect(record(devtools)[1]).toMatchObject({ error: { message: 'secret' } })
  })

  it('cuts what is too long', () => {
    const text = 'x'.repeat(MAX_STRING_LENGTH)
    expect(sanitizeValue(text)).toBe(text)
    expect(sanitizeValue(`${text}y`)).toBe(`${text}...<truncated 1 chars>`)
    expect(sanitizeValue(Array.from({ length: MAX_ARRAY_LENGTH + 1 }))).toHaveLength(MAX_ARRAY_LENGTH + 1)
    const fields = Object.fromEntries(Array.from({ length: 51 }, (_, index) => [`f${index}`, index]))
    expect(sanitizeValue(fields)).toMatchObject({ f49: 49, __truncatedKeys: 1 })
    const deep = { a: { a: { a: { a: { a: { a: {} } } } } } }
    expect(JSON.stringify(sanitizeValue(deep))).toContain('<max-depth>')
  })
})

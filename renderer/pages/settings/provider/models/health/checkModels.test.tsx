import { mainProcess } from '@renderer/services/testing'

import { AI_REQUEST_FAILED } from '@shared/ipc/ai'
import { IpcError } from '@shared/ipc/IpcError'
import { testModel } from '@tests/support/testModel'
import { expect, it, vi } from 'vitest'

import { checkModelsHealth, getModelHealthCheckSkipReason, type HealthCheckOptions } from './checkModels'

const refusal = (statusCode: number, message: string) =>
  new IpcError(AI_REQUEST_FAILED, message, { name: 'AI_APICallError', message, stack: null, statusCode })

const check = (options: Partial<HealthCheckOptions>, onModelChecked?: (name: string) => void) =>
  checkModelsHealth(
    {
      models: [testModel('m')],
      apiKeys: ['good'],
      isConcurrent: true,
      timeout: 1000,
      signal: new AbortController().signal,
      ...options,
    },
    (result) => onModelChecked?.(result.model.name),
  )

it('tells good, refused and busy keys apart, and asks a busy service again', async () => {
  let isBusy = true
  mainProcess.answer('ai.provider.model.check', ({ apiKey }: { apiKey?: string }) => {
    if (apiKey === 'bad') throw refusal(401, 'Wrong key')
    if (apiKey === 'busy' && isBusy) {
      isBusy = false
      throw refusal(429, 'Later')
    }
    return { latency: apiKey === 'good' ? 120 : 300 }
  })
  const [model] = await check({ apiKeys: ['good', 'bad', 'busy'] })
  expect(model).toMatchObject({ kind: 'failed', latency: 120, error: { message: 'Wrong key' } })
  expect(model!.keyResults.map(({ kind }) => kind)).toEqual(['ok', 'failed', 'ok'])
})

it('never asks more than eight questions at a time, and stops when told', async () => {
  let running = 0
  let most = 0
  const answers: (() => void)[] = []
  mainProcess.answer('ai.provider.model.check', async () => {
    most = Math.max(most, (running += 1))
    await new Promise<void>((resolve) => answers.push(resolve))
    running -= 1
    return { latency: 1 }
  })
  const controller = new AbortController()
  const done = vi.fn<(name: string) => void>()
  const models = Array.from({ length: 30 }, (_, index) => testModel(`m${index}`))
  const run = check({ models, signal: controller.signal }, done)
  await vi.waitFor(() => expect(answers).toHaveLength(8))
  answers.splice(0, 3).forEach((answer) => answer())
  await vi.waitFor(() => expect(done).toHaveBeenCalledTimes(3))
  controller.abort()
  await expect(run).rejects.toThrow()
  answers.forEach((answer) => answer())
  expect([most, done.mock.calls.length]).toEqual([8, 3])
})

it('leaves out what would cost or can’t be asked', () => {
  const reason = (fields: Parameters<typeof testModel>[1]) =>
    getModelHealthCheckSkipReason(testModel('m', fields))
  expect(reason({})).toBeNull()
  expect(reason({ capabilities: ['image-generation'] })).toEqual({ kind: 'generation_cost', output: 'image' })
  expect(reason({ endpointTypes: ['openai-text-to-speech'] })).toEqual({ kind: 'unsupported_probe' })
})

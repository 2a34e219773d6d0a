import { existsSync, readdirSync } from 'node:fs'
import path from 'node:path'

import { LOCAL_EMBEDDING_UNIQUE_MODEL_ID } from '@shared/data/localModel'
import { provideRuntime, startModelHub } from '@tests/support/modelHub'
import { type TestApp, testApp } from '@tests/support/testApp'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { AiService } from '../ai/AiService'
import { CacheService } from '../data/CacheService'
import { DbService } from '../data/db/DbService'
import { knowledgeBaseService } from '../data/knowledge/KnowledgeBaseService'
import { PreferenceService } from '../data/PreferenceService'
import { aiUsageRecordService } from '../data/usage/AiUsageRecordService'
import { ProxyService } from '../services/network/ProxyService'
import { EmbeddingInferenceService } from './EmbeddingInferenceService'
import { localModelDownloads } from './LocalModelDownloadService'
import { OcrInferenceService } from './OcrInferenceService'

const services = {
  DbService,
  CacheService,
  PreferenceService,
  ProxyService,
  AiService,
  EmbeddingInferenceService,
  OcrInferenceService,
}

describe('the embedding model of this computer', () => {
  const model = localModelDownloads.embedding
  let app: TestApp<typeof services>
  let hub: Awaited<ReturnType<typeof startModelHub>>
  const inference = () => app.get('EmbeddingInferenceService')
  const left = () => {
    const folder = path.join(app.folder, 'userData/Models')
    return existsSync(folder)
      ? readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
      : []
  }

  beforeEach(async () => {
    app = await testApp({ services, seeded: true })
    hub = await startModelHub()
    const preferences = app.get('PreferenceService')
    const settings = preferences.get('feature.binary.install_settings')
    await preferences.set('feature.binary.install_settings', { ...settings, npmRegistry: hub.url })
    await preferences.set('feature.local_models.hub_url', hub.url)
  })
  afterEach(async () => {
    await app.stop()
    await hub.stop()
  })

  it('comes with one download for all who ask, and gives texts their vectors', async () => {
    expect(model.getStatusInfo()).toEqual({ status: 'not_downloaded' })
    const asked = [model.download(), model.download()]
    // Whoever needs it already waits for it.
    const { embeddings } = await app.get('AiService').embedMany({
      uniqueModelId: LOCAL_EMBEDDING_UNIQUE_MODEL_ID,
      values: ['one', 'a much longer text than that', 'eno', 'one'],
    })
    expect([await Promise.all(asked), hub.downloads]).toEqual([['ready', 'ready'], 1])
    const [one, longer, reversed, again] = embeddings
    expect([one!.length, Math.hypot(...one!)]).toEqual([1024, expect.closeTo(1, 5)])
    expect(again).toEqual(one)
    expect(longer).not.toEqual(one)
    expect(reversed).not.toEqual(one)
    expect(await inference().countTokens(['one', 'one two'])).toEqual([4, 7])
    await app.restart()
    const { items } = await aiUsageRecordService.list({})
    expect(items).toMatchObject([{ modality: 'embedding', modelName: 'Qwen3 Embedding 0.6B' }])
  })

  it.each(['cut', 'damaged'] as const)(
    'leaves nothing of a %s download, and comes whole the next time',
    async (fault) => {
      provideRuntime()
      hub.fault = fault
      await expect(model.download()).rejects.toThrow()
      expect([model.getStatusInfo(), left()]).toEqual([{ status: 'error', errorCode: 'download_failed' }, []])
      await expect(inference().embed(['one'])).rejects.toThrow('not on this computer yet')
      hub.fault = undefined
      provideRuntime() // It went with the model.
      expect([await model.download(), model.getStatus()]).toEqual(['ready', 'ready'])
    },
  )

  it('shares the runtime with the other kind, also when that is called off', async () => {
    const [other, own] = [localModelDownloads.ocr.download(), model.download()]
    localModelDownloads.ocr.cancel()
    expect([await other, await own, model.getStatus()]).toEqual(['cancelled', 'ready', 'ready'])
    expect(await inference().embed(['one'])).toHaveLength(1)
  })

  it('can be called off, and leaves nothing then either', async () => {
    provideRuntime()
    hub.fault = 'stuck'
    const download = model.download()
    await vi.waitFor(() => expect(hub.downloads).toBe(1), 60_000)
    model.cancel()
    expect([await download, model.getStatusInfo(), left()]).toEqual([
      'cancelled',
      { status: 'not_downloaded' },
      [],
    ])
  })

  it('fails one request when its process dies, and serves the next', async () => {
    provideRuntime()
    await model.download()
    const given = inference().embed(Array.from({ length: 20_000 }, (_, at) => `text number ${at}`))
    const failed = expect(given).rejects.toThrow('inference worker exited unexpectedly (code SIGKILL)')
    const worker = await vi.waitFor(() => {
      expect(inference()['pending'].size).toBe(1)
      return inference()['worker']!
    })
    worker.thread.postMessage('end') // It kills the process, of which the service knows nothing.
    await failed
    expect(await inference().embed(['one'])).toHaveLength(1)
    const aborted = new AbortController()
    const slow = inference().embed(
      Array.from({ length: 5000 }, () => 'text'),
      aborted.signal,
    )
    aborted.abort(new Error('No longer wanted'))
    await expect(slow).rejects.toThrow('No longer wanted')
    expect(await inference().embed(['one'])).toHaveLength(1)
  })

  it('serves a request whose process is told to end just before it is sent', async () => {
    provideRuntime()
    await model.download()
    const service = inference()
    const ensureWorker = service['ensureWorker'].bind(service)
    service['ensureWorker'] = async () => {
      service['ensureWorker'] = ensureWorker
      const worker = await ensureWorker()
      void service.terminate()
      return worker
    }
    expect(await service.embed(['one'])).toHaveLength(1)
  })

  it('starts no process for requests that wait when it stops', async () => {
    provideRuntime()
    await model.download()
    const service = inference()
    const waiting = Promise.allSettled(['one', 'two', 'three'].map((text) => service.embed([text])))
    await app.restart()
    await waiting
    expect(service['worker']).toBeUndefined()
  })

  it('stays while a knowledge base needs it', async () => {
    provideRuntime()
    await model.download()
    const base = knowledgeBaseService.create({
      name: 'Mine',
      embeddingModelId: LOCAL_EMBEDDING_UNIQUE_MODEL_ID,
      dimensions: 1024,
    })
    expect([await model.remove(), model.getStatus()]).toEqual([false, 'ready'])
    knowledgeBaseService.delete(base.id)
    expect([await model.remove(), model.getStatus(), left()]).toEqual([true, 'not_downloaded', []])
  })
})

import { performance } from 'node:perf_hooks'
import { setTimeout as delay } from 'node:timers/promises'

import { LOCAL_EMBEDDING_UNIQUE_MODEL_ID } from '@shared/data/localModel'

import { AiService } from '@main/ai/AiService'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { EmbeddingInferenceService } from '@main/local-models/EmbeddingInferenceService'
import { localModelDownloads } from '@main/local-models/LocalModelDownloadService'
import { OcrInferenceService } from '@main/local-models/OcrInferenceService'
import { ProxyService } from '@main/services/network/ProxyService'

import { provideRuntime, startModelHub } from '../support/modelHub'
import { testApp } from '../support/testApp'
import type { Benchmark } from './types'

const TEXTS = 10_000
/** As many as a knowledge base sends at once. */
const AT_ONCE = 32
/** A second after its start the program looks for the certificates of the system, once. */
const START_IS_OVER_MS = 1500

/** With a model that answers at once; the real one thinks for far longer. */
async function embed(): Promise<number> {
  const services = {
    DbService,
    CacheService,
    PreferenceService,
    ProxyService,
    AiService,
    EmbeddingInferenceService,
    OcrInferenceService,
  }
  await using app = await testApp({ services, seeded: true })
  const hub = await startModelHub()
  await app.get('PreferenceService').set('feature.local_models.hub_url', hub.url)
  provideRuntime()
  await localModelDownloads.embedding.download()
  await hub.stop()
  const ask = (values: string[]) =>
    app.get('AiService').embedMany({ uniqueModelId: LOCAL_EMBEDDING_UNIQUE_MODEL_ID, values })
  await ask(['It is loaded now.'])
  await delay(START_IS_OVER_MS)

  const before = performance.eventLoopUtilization()
  for (let start = 0; start < TEXTS; start += AT_ONCE) {
    const values = Array.from(
      { length: AT_ONCE },
      (_, at) => `The boiler number ${start + at} is in the cellar.`,
    )
    const { embeddings } = await ask(values)
    if (embeddings.length !== AT_ONCE) throw new Error(`Got ${embeddings.length} vectors`)
  }
  return performance.eventLoopUtilization(before).utilization * 100
}

export const benchmarks: Benchmark[] = [
  {
    name: `Main thread busy while ${TEXTS} short texts are embedded here`,
    unit: '%',
    target: 10,
    run: embed,
  },
]

import type { KnowledgeItem } from '@shared/data/knowledge'

import { AiService } from '@main/ai/AiService'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { knowledgeItemService } from '@main/data/knowledge/KnowledgeItemService'
import { PreferenceService } from '@main/data/PreferenceService'
import { FileManager } from '@main/files/FileManager'
import { FileProcessingService } from '@main/files/processing/FileProcessingService'
import { KnowledgeService } from '@main/knowledge/KnowledgeService'
import { KnowledgeVectorStoreService } from '@main/knowledge/KnowledgeVectorStoreService'
import { JobManager } from '@main/services/jobs/JobManager'
import { SchedulerService } from '@main/services/scheduler/SchedulerService'
import { WebSearchService } from '@main/web/search/WebSearchService'
import { vi } from 'vitest'

import { PATIENCE_MS } from './patienceMs'
import { testApp } from './testApp'

const services = {
  DbService,
  CacheService,
  PreferenceService,
  SchedulerService,
  JobManager,
  FileManager,
  WebSearchService,
  FileProcessingService,
  AiService,
  KnowledgeVectorStoreService,
  KnowledgeService,
}

/** The knowledge bases as the program has them, with one base to begin with. */
export async function testKnowledge() {
  const app = await testApp({ services })
  const service = app.get('KnowledgeService')
  const base = await service.createBase({ name: 'Mine' })

  /** Waits until nobody works on the items of the base any more, and gives them. */
  const settle = (baseId = base.id): Promise<KnowledgeItem[]> =>
    vi.waitFor(
      () => {
        const items = knowledgeItemService.getItemsByBaseId(baseId)
        const busy = items.filter(({ status }) => status !== 'completed' && status !== 'failed')
        if (busy.length > 0) throw new Error(`Still at work: ${busy.map(({ status }) => status).join(', ')}`)
        return items
      },
      { timeout: PATIENCE_MS, interval: 20 },
    )
  return { ...app, service, base, settle }
}

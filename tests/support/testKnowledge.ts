import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { vi } from 'vitest'

import { AbsoluteFilePathSchema } from '@shared/data/file'
import type { CreateKnowledgeBase, KnowledgeItem } from '@shared/data/knowledge'

import { AiService } from '@main/ai/AiService'
import { IpcApiService } from '@main/core/ipc/IpcApiService'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { knowledgeItemService } from '@main/data/knowledge/KnowledgeItemService'
import { modelService } from '@main/data/model/ModelService'
import { PreferenceService } from '@main/data/PreferenceService'
import { providerService } from '@main/data/provider/ProviderService'
import { FileManager } from '@main/files/FileManager'
import { FileProcessingService } from '@main/files/processing/FileProcessingService'
import { KnowledgeService } from '@main/knowledge/KnowledgeService'
import { KnowledgeVectorStoreService } from '@main/knowledge/KnowledgeVectorStoreService'
import { JobManager } from '@main/services/jobs/JobManager'
import { SchedulerService } from '@main/services/scheduler/SchedulerService'
import { WindowManager } from '@main/services/windows/WindowManager'
import { WebSearchService } from '@main/web/search/WebSearchService'

import { startModelServer } from '../modelServer'
import { PATIENCE_MS } from './patienceMs'
import { testApp } from './testApp'

const services = {
  IpcApiService,
  WindowManager,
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

export const DIMENSIONS = 64

/** The knowledge bases as the program has them, with one base to begin with and a model server for embeddings. */
export async function testKnowledge({
  embeds = false,
  ...settings
}: Partial<CreateKnowledgeBase> & { embeds?: boolean } = {}) {
  const app = await testApp({ services })
  const server = await startModelServer()
  const endpoint = 'openai-chat-completions'
  providerService.create({
    providerId: 'mine',
    name: 'Mine',
    defaultChatEndpoint: endpoint,
    endpointConfigs: { [endpoint]: { baseUrl: server.url } },
  })
  providerService.update('mine', { isEnabled: true })
  modelService.create(
    modelService.enrichCreateItems([
      { providerId: 'mine', modelId: 'text-embedding-3-small' },
      { providerId: 'mine', modelId: 'gpt-4o' },
    ]),
  )
  const embedding = { embeddingModelId: 'mine::text-embedding-3-small', dimensions: DIMENSIONS }
  const getService = () => app.get('KnowledgeService')
  const base = await getService().createBase({ name: 'Mine', ...(embeds && embedding), ...settings })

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

  /** A file of the user's; answers its path. */
  const write = (name: string, content: string | Uint8Array) => {
    const file = path.join(app.folder, 'home', name)
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, content)
    return AbsoluteFilePathSchema.parse(file)
  }

  /** Where the answers lie, the best first. */
  const find = async (query: string, baseId = base.id) =>
    (await getService().search(baseId, query)).map(({ conceptId }) => conceptId)

  /** Every text that was sent to be embedded. */
  const embedded = () =>
    server.requests
      .filter((request) => request.path.endsWith('/embeddings'))
      .flatMap(({ body }) => (body as { input: string[] }).input)

  const stop = async () => {
    await app.stop()
    await server.stop()
  }
  return {
    ...app,
    get service() {
      return getService()
    },
    server,
    embedding,
    base,
    settle,
    write,
    find,
    embedded,
    stop,
    [Symbol.asyncDispose]: stop,
  }
}

import { serializeError } from '@shared/ai/serializedError'
import { AI_REQUEST_FAILED, type aiRoutes } from '@shared/ipc/ai'
import type { HandlersOf } from '@shared/ipc/define'
import { IpcError } from '@shared/ipc/IpcError'

import { application } from '../core/application'
import { loggerService } from '../core/logger'

const logger = loggerService.withContext('AiRoutes')

/** Runs a route that asks a model: the window learns of a failure all that it may know. */
export async function asAiRequest<Answer>(route: string, ask: () => Promise<Answer>): Promise<Answer> {
  try {
    return await ask()
  } catch (error) {
    const record = serializeError(error)
    if (record.name !== 'AbortError') logger.error(`${route} failed`, record)
    throw new IpcError(AI_REQUEST_FAILED, record.message ?? undefined, record)
  }
}

const ai = () => application.get('AiService')

export const aiHandlers: HandlersOf<typeof aiRoutes> = {
  'ai.text.generate': (input) =>
    asAiRequest('ai.text.generate', async () => ({ text: (await ai().generateText(input)).text })),
  'ai.embedding.embed_many': (input) =>
    asAiRequest('ai.embedding.embed_many', async () => ({
      embeddings: (await ai().embedMany(input)).embeddings.map((vector) => Array.from(vector)),
    })),
  'ai.provider.model.list': (input) => asAiRequest('ai.provider.model.list', () => ai().listModels(input)),
  'ai.provider.model.check': (input) => asAiRequest('ai.provider.model.check', () => ai().checkModel(input)),
}

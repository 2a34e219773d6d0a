import { type SerializedError, serializeError } from '@shared/ai/serializedError'
import type { knowledgeRoutes } from '@shared/ipc/knowledge'
import type { HandlersOf } from '@shared/ipc/define'

import { application } from '../core/application'
import { scoreKindOf } from './search'

const service = () => application.get('KnowledgeService')

export const knowledgeHandlers: HandlersOf<typeof knowledgeRoutes> = {
  'knowledge.create_base': ({ base }) => service().createBase(base),
  'knowledge.restore_base': (request) => service().restoreBase(request),
  'knowledge.enable_embedding_model': ({ baseId, patch }) => service().enableEmbeddingModel(baseId, patch),
  'knowledge.delete_base': ({ baseId }) => service().deleteBase(baseId),
  'knowledge.add_items': ({ baseId, items, conflictStrategy }) =>
    service().addItems(baseId, items, conflictStrategy),
  'knowledge.delete_items': ({ baseId, itemIds }) => service().deleteItems(baseId, itemIds),
  'knowledge.reindex_items': ({ baseId, itemIds }) => service().reindexItems(baseId, itemIds),
  'knowledge.get_file_path': (request) =>
    'itemId' in request
      ? service().getFilePath(request.itemId)
      : service().getConceptFilePath(request.baseId, request.conceptId),
  'knowledge.list_item_chunks': ({ itemId, ...range }) => service().listItemChunks(itemId, range),
  'knowledge.search': async ({ baseId, query }) => {
    let modelFailure: SerializedError | undefined
    const results = await service().search(baseId, query, (reason) => (modelFailure = serializeError(reason)))
    return { results, scoreKind: scoreKindOf(results), modelFailure }
  },
}

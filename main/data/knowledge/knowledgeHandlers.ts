import { knowledgeApi } from '@shared/data/api/knowledge'

import { implementApi } from '../api/implementApi'
import { knowledgeBaseService } from './KnowledgeBaseService'
import { knowledgeItemService } from './KnowledgeItemService'

export const knowledgeHandlers = implementApi(knowledgeApi, {
  '/knowledge-bases': { GET: ({ query }) => knowledgeBaseService.list(query) },
  '/knowledge-bases/:id': {
    PATCH: ({ params, body }) => knowledgeBaseService.update(params.id, body),
  },
  '/knowledge-bases/:id/items': {
    GET: ({ params, query }) => knowledgeItemService.list(params.id, query),
  },
  '/knowledge-items/:id': { GET: ({ params }) => knowledgeItemService.getById(params.id) },
})

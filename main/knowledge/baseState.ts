import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { KnowledgeBase } from '@shared/data/knowledge'

import { knowledgeBaseService } from '../data/knowledge/KnowledgeBaseService'

export function assertBaseCanRunRuntimeOperation(baseId: string, operation: string): KnowledgeBase {
  const base = knowledgeBaseService.getById(baseId)
  if (base.status !== 'failed') return base
  const reason = `Knowledge base '${baseId}' is in failed state; restore it before ${operation}.`
  throw DataApiErrorFactory.validation({ base: [reason] }, `Cannot ${operation} failed knowledge base`)
}

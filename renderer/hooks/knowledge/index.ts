export { useEmbeddingDimensions } from './useEmbeddingDimensions'
export {
  useCreateKnowledgeBase,
  useDeleteKnowledgeBase,
  useEnableKnowledgeBaseEmbedding,
  useRestoreKnowledgeBase,
  useUpdateKnowledgeBase,
} from './useKnowledgeBaseActions'
export {
  useAddKnowledgeItems,
  useDeleteKnowledgeItem,
  useReindexKnowledgeItem,
} from './useKnowledgeItemActions'
export { useKnowledgeItems } from './useKnowledgeItems'

export {
  useCreateKnowledgeBase,
  useDeleteKnowledgeBase,
  useEnableKnowledgeBaseEmbedding,
  useRestoreKnowledgeBase,
  useUpdateKnowledgeBase,
} from './useKnowledgeBaseActions'

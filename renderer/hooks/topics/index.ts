export { mapApiTopicToRendererTopic, type RendererTopic, TopicType } from './rendererTopic'
export { finishTopicRenaming, startTopicRenaming } from './topicRenaming'
export { useTemporaryTopic } from './useTemporaryTopic'
export { useTopicMutations } from './useTopicMutations'
export { useTopicAutoRenameSync, useTopicById, useTopics } from './useTopics'
export {
  useTopicDbRefreshOnAwaitingApproval,
  useTopicStreamSlice,
  useTopicStreamStatus,
} from './useTopicStreamStatus'

import { cacheService } from '@renderer/services/cache/CacheService'

const NEWLY_RENAMED_MS = 700

/** Marks a topic whose name is being generated; see the cache keys "topic.renaming" and "topic.newly_renamed". */
export function startTopicRenaming(topicId: string): void {
  const renaming = cacheService.get('topic.renaming') ?? []
  if (!renaming.includes(topicId)) cacheService.set('topic.renaming', [...renaming, topicId])
}

/** Removes the mark of a topic, and marks its new name for a moment, so that lists can highlight the change. */
export function finishTopicRenaming(topicId: string): void {
  const without = (ids: string[] = []) => ids.filter((id) => id !== topicId)
  cacheService.set('topic.renaming', without(cacheService.get('topic.renaming')))
  cacheService.set('topic.newly_renamed', [...(cacheService.get('topic.newly_renamed') ?? []), topicId])
  setTimeout(
    () => cacheService.set('topic.newly_renamed', without(cacheService.get('topic.newly_renamed'))),
    NEWLY_RENAMED_MS,
  )
}

import { getTopicBranch } from '../tree/TopicBranch'

/** After the tree of a topic was changed from here; resolves when the page shows it. */
export async function refreshTopic(
  topicId: string,
  invalidate: (paths: readonly string[]) => Promise<unknown>,
): Promise<void> {
  const paths = [`/topics/${topicId}`, `/topics/${topicId}/*`]
  await Promise.all([getTopicBranch(topicId).refresh(), invalidate(paths)])
}

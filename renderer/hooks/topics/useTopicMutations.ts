import type { Topic, UpdateTopic } from '@shared/data/topic'
import type { Anchor } from '@shared/data/api/order'
import { useMemo } from 'react'

import { resolveTemplate, useInvalidateCache, useMutation, useWriteCache } from '../dataApi'

/** Only the lists: the main process reports which topic has changed, so the messages of all needn't be fetched. */
const refresh = ['/topics']

/** Functions that create, change and delete topics. They reject with the data API's error. */
export function useTopicMutations() {
  const { trigger: create } = useMutation('POST', '/topics')
  const { trigger: patch } = useMutation('PATCH', '/topics/:topicId', { refresh })
  const { trigger: order } = useMutation('PATCH', '/topics/:id/order', { refresh })
  const { trigger: deleteAll } = useMutation('DELETE', '/assistants/:id/topics', {
    refresh: [...refresh, '/pins'],
  })
  const invalidate = useInvalidateCache()
  const writeCache = useWriteCache()

  return useMemo(() => {
    const patchTopic = (topicId: string, body: UpdateTopic): Promise<Topic> =>
      patch({ params: { topicId }, body })
    return {
      /** Creates a topic and caches it, so that it can be shown at once; the lists contain it a moment later. */
      async createTopic({ assistantId }: { assistantId?: string | null } = {}): Promise<Topic> {
        const topic = await create({ body: { assistantId } })
        await writeCache(resolveTemplate('/topics/:topicId', { topicId: topic.id }), topic)
        return topic
      },
      patchTopic,
      /** Moves a topic to another position in the list, to another assistant, or both. */
      async moveTopic(id: string, { anchor, assistantId }: { anchor?: Anchor; assistantId?: string | null }) {
        if (anchor) await order({ params: { id }, body: { ...anchor, assistantId } })
        else if (assistantId !== undefined) await patchTopic(id, { assistantId })
      },
      deleteTopicsByAssistantId: (id: string) => deleteAll({ params: { id } }),
      /** Updates many topics. There is a result for each, in the same order; one that fails doesn't stop the others. */
      batchUpdateTopics: (updates: readonly { id: string; dto: UpdateTopic }[]) =>
        Promise.allSettled(updates.map(({ id, dto }) => patchTopic(id, dto))),
      refreshTopics: () => invalidate(refresh),
    }
  }, [create, patch, order, deleteAll, invalidate, writeCache])
}

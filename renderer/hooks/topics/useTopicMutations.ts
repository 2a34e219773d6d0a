import type { Topic, UpdateTopic } from '@shared/data/topic'
import type { Anchor } from '@shared/data/api/order'
import { useMemo } from 'react'

import { resolveTemplate, useInvalidateCache, useMutation, useWriteCache } from '../dataApi'

/** The main process tells which topic changed, so its messages are not read again. */
const refresh = ['/topics']

/** What users do with topics. Every operation rejects with the data API's error. */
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
      /** It can be shown at once; the lists have it a moment later. */
      async createTopic({ assistantId }: { assistantId?: string | null } = {}): Promise<Topic> {
        const topic = await create({ body: { assistantId } })
        await writeCache(resolveTemplate('/topics/:topicId', { topicId: topic.id }), topic)
        return topic
      },
      patchTopic,
      /** To another place in the list, another assistant, or both. */
      async moveTopic(id: string, { anchor, assistantId }: { anchor?: Anchor; assistantId?: string | null }) {
        if (anchor) await order({ params: { id }, body: { ...anchor, assistantId } })
        else if (assistantId !== undefined) await patchTopic(id, { assistantId })
      },
      deleteTopicsByAssistantId: (id: string) => deleteAll({ params: { id } }),
      /** One result each, in the same order; one that fails stops no other. */
      batchUpdateTopics: (updates: readonly { id: string; dto: UpdateTopic }[]) =>
        Promise.allSettled(updates.map(({ id, dto }) => patchTopic(id, dto))),
      refreshTopics: () => invalidate(refresh),
    }
  }, [create, patch, order, deleteAll, invalidate, writeCache])
}

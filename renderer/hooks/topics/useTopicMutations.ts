import type { Topic, UpdateTopic } from '@shared/data/topic'
import type { Anchor } from '@shared/data/api/order'
import { useMemo } from 'react'

import { useInvalidateCache, useMutation } from '../dataApi'
import { useLatest } from '../useLatest'

const refresh = ['/topics', '/topics/*']

/** What users do with topics. Every operation rejects with the data API's error. */
export function useTopicMutations() {
  const { trigger: create } = useMutation('POST', '/topics', { refresh })
  const { trigger: patch } = useMutation('PATCH', '/topics/:topicId', { refresh })
  const { trigger: order } = useMutation('PATCH', '/topics/:id/order', { refresh })
  const { trigger: deleteAll } = useMutation('DELETE', '/assistants/:id/topics', {
    refresh: [...refresh, '/pins'],
  })
  const invalidate = useInvalidateCache()
  const triggers = useLatest({ create, patch, order, deleteAll })

  return useMemo(() => {
    const patchTopic = (topicId: string, body: UpdateTopic): Promise<Topic> =>
      triggers.current.patch({ params: { topicId }, body })
    return {
      createTopic: ({ assistantId }: { assistantId?: string | null } = {}): Promise<Topic> =>
        triggers.current.create({ body: { assistantId } }),
      patchTopic,
      /** To another place in the list, another assistant, or both. */
      async moveTopic(id: string, { anchor, assistantId }: { anchor?: Anchor; assistantId?: string | null }) {
        if (anchor) await triggers.current.order({ params: { id }, body: { ...anchor, assistantId } })
        else if (assistantId !== undefined) await patchTopic(id, { assistantId })
      },
      deleteTopicsByAssistantId: (id: string) => triggers.current.deleteAll({ params: { id } }),
      /** One result each, in the same order; one that fails stops no other. */
      batchUpdateTopics: (updates: readonly { id: string; dto: UpdateTopic }[]) =>
        Promise.allSettled(updates.map(({ id, dto }) => patchTopic(id, dto))),
      refreshTopics: () => invalidate(refresh),
    }
  }, [triggers, invalidate])
}

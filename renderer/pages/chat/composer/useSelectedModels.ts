import type { Model, UniqueModelId } from '@shared/data/model'
import { useEffect, useState } from 'react'

import { keepAskedModels, readAskedModels } from '@renderer/components/composer/drafts'
import { useModels } from '@renderer/hooks/models'

/** The models that answer in a topic in place of its own, until the person chooses otherwise. */
export function useSelectedModels(topicId: string) {
  const [ids, setIds] = useState(() => readAskedModels(topicId))
  useEffect(() => {
    // The tab was hidden, and the person may have chosen others in another one.
    const kept = readAskedModels(topicId)
    setIds((known) => (known.join() === kept.join() ? known : kept))
  }, [topicId])
  const { models: all, isLoading, error } = useModels(undefined, { fetchEnabled: ids.length > 0 })
  const models = ids.flatMap((id) => all.find((model) => model.id === id) ?? [])
  // What was removed meanwhile can't answer.
  const asked = isLoading || error ? ids : models.map(({ id }) => id)
  return {
    models,
    modelIds: asked.length > 0 ? asked : undefined,
    setModels(chosen: readonly Model[]) {
      const next: UniqueModelId[] = chosen.map(({ id }) => id)
      setIds(next)
      keepAskedModels(topicId, next)
    },
  }
}

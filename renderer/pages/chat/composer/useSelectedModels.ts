import type { Model } from '@shared/data/model'
import { useMemo } from 'react'

import { useAskedModels } from '@renderer/components/composer/drafts'
import { useModels } from '@renderer/hooks/models'

/** The models that answer in a topic in place of its own, until the person chooses otherwise. */
export function useSelectedModels(topicId: string) {
  const [ids, setIds] = useAskedModels(topicId)
  const { models: all, isLoading, error } = useModels(undefined, { fetchEnabled: ids.length > 0 })
  const models = useMemo(() => ids.flatMap((id) => all.find((model) => model.id === id) ?? []), [ids, all])
  // What was removed meanwhile can't answer.
  const asked = isLoading || error ? ids : models.map(({ id }) => id)
  return {
    models,
    modelIds: asked.length > 0 ? asked : undefined,
    setModels: (chosen: readonly Model[]) => setIds(chosen.map(({ id }) => id)),
  }
}

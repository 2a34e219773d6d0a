import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { useCallback, useMemo, useState } from 'react'

import { MODEL_DISPLAY_TAGS, type ModelDisplayTag, modelMatchesDisplayTag } from './modelTags'

export const MODEL_SELECTOR_TAGS = MODEL_DISPLAY_TAGS

const NONE: ReadonlySet<ModelDisplayTag> = new Set()

/** Narrows a list to the models that can do all that is switched on. */
export function useModelTagFilter() {
  const [chosen, setChosen] = useState(NONE)
  const selectedTags = useMemo(() => MODEL_SELECTOR_TAGS.filter((tag) => chosen.has(tag)), [chosen])
  const toggleTag = useCallback(
    (tag: ModelDisplayTag) =>
      setChosen((current) => {
        const next = new Set(current)
        if (!next.delete(tag)) next.add(tag)
        return next
      }),
    [],
  )
  const resetTags = useCallback(() => setChosen(NONE), [])
  const matchesTags = useCallback(
    (model: Model, provider?: Provider) =>
      selectedTags.every((tag) => modelMatchesDisplayTag(model, tag, provider)),
    [selectedTags],
  )
  return { selectedTags, toggleTag, resetTags, matchesTags }
}

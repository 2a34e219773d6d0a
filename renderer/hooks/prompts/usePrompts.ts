import type { CreatePrompt, Prompt, UpdatePrompt } from '@shared/data/prompt'
import { useMemo } from 'react'

import { useMutation, useQuery } from '../dataApi'

const NO_PROMPTS: readonly Prompt[] = Object.freeze([])
const refresh = ['/prompts']

/** The prompts that the user has saved, in the user's order. */
export function usePrompts({ enabled = true, search }: { enabled?: boolean; search?: string } = {}) {
  const { data, isLoading, isRefreshing, error, refetch } = useQuery('/prompts', {
    query: search ? { search } : {},
    enabled,
  })
  return { prompts: data ?? NO_PROMPTS, isLoading, isRefreshing, error, refetch }
}

/** Functions that change prompts. They reject with the data API's error and are stable between renders. */
export function usePromptMutations() {
  const { trigger: create } = useMutation('POST', '/prompts', { refresh })
  const { trigger: update } = useMutation('PATCH', '/prompts/:id', { refresh })
  const { trigger: remove } = useMutation('DELETE', '/prompts/:id', { refresh })
  return useMemo(
    () => ({
      createPrompt: (dto: CreatePrompt): Promise<Prompt> => create({ body: dto }),
      updatePrompt: (id: string, patch: UpdatePrompt): Promise<Prompt> =>
        update({ params: { id }, body: patch }),
      deletePrompt: (id: string) => remove({ params: { id } }),
    }),
    [create, update, remove],
  )
}

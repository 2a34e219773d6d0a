import type { Assistant, CreateAssistant, ImportAssistant, UpdateAssistant } from '@shared/data/assistant'
import { useMemo } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

import { useMutation, useQuery } from '../dataApi'

const logger = loggerService.withContext('useAssistant')

const ASSISTANTS_LIST_LIMIT = 500
const ASSISTANTS_REFRESH_KEYS = ['/assistants', '/assistants/*']
const EMPTY_ASSISTANTS: readonly Assistant[] = Object.freeze([])

const query = { limit: ASSISTANTS_LIST_LIMIT }
const changed = { refresh: ASSISTANTS_REFRESH_KEYS }
const deleted = {
  // The pins of an assistant are deleted with it.
  refresh: ({ args }: { args: { query?: { deleteTopics?: boolean } } }) => [
    ...ASSISTANTS_REFRESH_KEYS,
    '/pins',
    ...(args.query?.deleteTopics ? ['/topics'] : []),
  ],
}

export function useAssistantsApi({ enabled }: { enabled?: boolean } = {}) {
  const { data, isLoading, isRefreshing, error, refetch, mutate } = useQuery('/assistants', {
    query,
    enabled,
  })
  const assistants = data?.items ?? EMPTY_ASSISTANTS
  const state = { isLoading, isRefreshing, error, refetch, mutate }
  return { assistants, total: data?.total ?? 0, hasLoaded: data !== undefined, ...state }
}

export function useAssistantApiById(id: string | null | undefined) {
  const { data, isLoading, error, refetch, mutate } = useQuery('/assistants/:id', {
    params: { id: id ?? '' },
    enabled: Boolean(id),
    fetchOptions: { keepPreviousData: false },
  })
  return { assistant: data, isLoading, error, refetch, mutate }
}

/** Functions that change assistants. They reject with the data API's error and are stable between renders. */
export function useAssistantMutations() {
  const { trigger: create, isLoading: isCreating } = useMutation('POST', '/assistants', changed)
  const { trigger: importOne } = useMutation('POST', '/assistants/import', {
    // An import may create the group of the assistant.
    refresh: [...ASSISTANTS_REFRESH_KEYS, '/groups'],
  })
  const { trigger: update, isLoading: isUpdating } = useMutation('PATCH', '/assistants/:id', changed)
  const { trigger: remove, isLoading: isDeleting } = useMutation('DELETE', '/assistants/:id', deleted)

  const operations = useMemo(
    () => ({
      async createAssistant(dto: CreateAssistant): Promise<Assistant> {
        const assistant = await create({ body: dto })
        logger.info('Created assistant', { id: assistant.id })
        return assistant
      },
      importAssistant: (dto: ImportAssistant): Promise<Assistant> => importOne({ body: dto }),
      async updateAssistant(id: string, patch: UpdateAssistant): Promise<Assistant> {
        if (!id) throw new Error('updateAssistant called with empty id; refusing to issue PATCH /assistants/')
        const assistant = await update({ params: { id }, body: patch })
        logger.info('Updated assistant', { id })
        return assistant
      },
      async deleteAssistant(id: string, { deleteTopics = false }: { deleteTopics?: boolean } = {}) {
        const result = await remove({ params: { id }, ...(deleteTopics && { query: { deleteTopics } }) })
        logger.info('Deleted assistant', { id, deleteTopics })
        return result
      },
    }),
    [create, importOne, update, remove],
  )
  return { ...operations, isCreating, isUpdating, isDeleting }
}

/** The assistants, and functions that change them. */
export function useAssistants() {
  const { assistants, hasLoaded, isLoading, isRefreshing, error, refetch } = useAssistantsApi()
  const { createAssistant, updateAssistant, deleteAssistant } = useAssistantMutations()
  const removeAssistant = useMemo(() => (id: string) => deleteAssistant(id), [deleteAssistant])
  const state = { assistants, hasLoaded, isLoading, isRefreshing, error, refetch }
  return { ...state, addAssistant: createAssistant, removeAssistant, updateAssistant }
}

import type { KnowledgeBase, UpdateKnowledgeBase } from '@shared/data/knowledge'
import { toError } from '@shared/utils/errorMessage'
import { useCallback } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { useInvalidateCache, useMutation } from '../dataApi'
import { logFailure } from '../logFailure'
import { useBusyAction } from './useBusyAction'

const logger = loggerService.withContext('useKnowledgeBases')

const trimmed = (text: string | null | undefined): string => text?.trim() ?? ''
const isPositiveInteger = (value: number): boolean => Number.isInteger(value) && value > 0

function requireText(text: string, what: string): void {
  if (!text) throw new Error(`${what} is required`)
}
function requireDimensions(value: number): void {
  if (isPositiveInteger(value)) return
  throw new Error(`Knowledge base dimensions must be a positive integer, received "${value}"`)
}

/** Refreshes lists after a change. The change itself is stored, so an error is only logged. */
function useRefresh() {
  const invalidate = useInvalidateCache()
  return async (paths: string[], message: string, details: object): Promise<void> => {
    try {
      await invalidate(paths)
    } catch (error) {
      logger.error(message, { ...details, error })
    }
  }
}

interface CreateInput {
  name: string
  groupId?: string
  embeddingModelId?: string
  dimensions?: number
}

export function useCreateKnowledgeBase() {
  const refresh = useRefresh()
  const { run, isBusy, error } = useBusyAction(async (base: CreateInput): Promise<KnowledgeBase> => {
    const { name, groupId } = base
    const creating = ipcApi.request('knowledge.create_base', { base })
    const created = await logFailure(logger, 'Failed to create knowledge base', { name, groupId }, creating)
    const { id: baseId } = created
    await refresh(['/knowledge-bases'], 'Failed to refresh knowledge base list after create', { baseId })
    return created
  })
  const createBase = useCallback(
    async (input: CreateInput): Promise<KnowledgeBase> => {
      const [name, groupId, embeddingModelId] = [input.name, input.groupId, input.embeddingModelId].map(
        trimmed,
      )
      requireText(name!, 'Knowledge base name')
      return run({
        name: name!,
        ...(groupId && { groupId }),
        ...(embeddingModelId && { embeddingModelId, dimensions: input.dimensions }),
      })
    },
    [run],
  )
  return { createBase, isCreating: isBusy, createError: error }
}

interface RestoreInput {
  sourceBaseId: string
  name: string
  embeddingModelId?: string | null
  dimensions: number | null
}

export function useRestoreKnowledgeBase() {
  const refresh = useRefresh()
  const { run, isBusy, error } = useBusyAction(
    async (input: RestoreInput & { embeddingModelId: string | null }) => {
      const { sourceBaseId, name, embeddingModelId } = input
      const details = { sourceBaseId, name, embeddingModelId }
      const restoring = ipcApi.request('knowledge.restore_base', input)
      const restored = await logFailure(logger, 'Failed to restore knowledge base', details, restoring)
      await refresh(['/knowledge-bases'], 'Failed to refresh knowledge base list after restore', {
        sourceBaseId,
        restoredBaseId: restored.base.id,
      })
      return restored
    },
  )
  const restoreBase = useCallback(
    async (input: RestoreInput) => {
      const [sourceBaseId, name] = [trimmed(input.sourceBaseId), trimmed(input.name)]
      const embeddingModelId = trimmed(input.embeddingModelId) || null
      const { dimensions } = input
      requireText(sourceBaseId, 'Source knowledge base id')
      requireText(name, 'Knowledge base name')
      if (dimensions !== null) requireDimensions(dimensions)
      if ((embeddingModelId === null) !== (dimensions === null)) {
        throw new Error('Knowledge base embedding model and dimensions must be provided together')
      }
      return run({ sourceBaseId, name, embeddingModelId, dimensions })
    },
    [run],
  )
  return { restoreBase, isRestoring: isBusy, restoreError: error }
}

type EmbeddingPatch = UpdateKnowledgeBase & { embeddingModelId: string; dimensions: number }

export function useEnableKnowledgeBaseEmbedding() {
  const refresh = useRefresh()
  const { run, isBusy, error } = useBusyAction(async (baseId: string, patch: EmbeddingPatch) => {
    const { embeddingModelId } = patch
    const enabling = ipcApi.request('knowledge.enable_embedding_model', { baseId, patch })
    const details = { baseId, embeddingModelId }
    const updated = await logFailure(logger, 'Failed to enable knowledge base embedding', details, enabling)
    await refresh(
      [`/knowledge-bases/${baseId}/items`, '/knowledge-bases'],
      'Failed to refresh knowledge base list after enabling embedding',
      { baseId },
    )
    return updated
  })
  const enableEmbedding = useCallback(
    async (id: string, patch: EmbeddingPatch): Promise<KnowledgeBase> => {
      const [baseId, embeddingModelId] = [trimmed(id), trimmed(patch.embeddingModelId)]
      requireText(baseId, 'Knowledge base id')
      requireText(embeddingModelId, 'Knowledge base embedding model')
      requireDimensions(patch.dimensions)
      return run(baseId, { ...patch, embeddingModelId })
    },
    [run],
  )
  return { enableEmbedding, isEnabling: isBusy, enableError: error }
}

const refreshList = { refresh: ['/knowledge-bases'] }

export function useUpdateKnowledgeBase() {
  const { trigger, isLoading, error } = useMutation('PATCH', '/knowledge-bases/:id', refreshList)
  const updateBase = useCallback(
    async (baseId: string, updates: UpdateKnowledgeBase): Promise<KnowledgeBase> => {
      const updating = trigger({ params: { id: baseId }, body: updates }).catch((failure: unknown) => {
        throw toError(failure)
      })
      return logFailure(logger, 'Failed to update knowledge base', { baseId, updates }, updating)
    },
    [trigger],
  )
  return { updateBase, isUpdating: isLoading, updateError: error }
}

/** Paths to refresh after a deletion, since assistants and agents may refer to the knowledge base. */
const DEPENDENTS = ['/knowledge-bases', '/agents', '/agents/*', '/assistants', '/assistants/*']

export function useDeleteKnowledgeBase() {
  const refresh = useRefresh()
  const { run, isBusy, error } = useBusyAction(async (baseId: string): Promise<void> => {
    const deleting = ipcApi.request('knowledge.delete_base', { baseId })
    try {
      await logFailure(logger, 'Failed to delete knowledge base', { baseId }, deleting)
    } finally {
      // Also after a failure, which may have come half-way.
      await refresh(DEPENDENTS, 'Failed to refresh dependent data after knowledge base delete', { baseId })
    }
  })
  return { deleteBase: run, isDeleting: isBusy, deleteError: error }
}

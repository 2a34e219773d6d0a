import type { EntityType } from '@shared/data/entity'
import type { Group, UpdateGroup } from '@shared/data/group'
import { useMemo } from 'react'

import { useMutation, useQuery } from '../dataApi'
import { useLatest } from '../useLatest'

const NO_GROUPS: readonly Group[] = Object.freeze([])
const refresh = ['/groups']

/** The groups that the user has made for one kind of entity, in the user's order. */
export function useGroups(entityType: EntityType, { enabled = true }: { enabled?: boolean } = {}) {
  const { data, isLoading, error, refetch } = useQuery('/groups', { query: { entityType }, enabled })
  return { groups: data ?? NO_GROUPS, isLoading, error, refetch }
}

interface GroupMutationOptions {
  /** Lists to refresh after a deletion, because their entities refer to groups, such as "/knowledge-bases". */
  refreshOnDelete?: readonly string[]
}

/** Functions that change groups. They reject with the data API's error and are stable between renders. */
export function useGroupMutations(
  entityType: EntityType,
  { refreshOnDelete = [] }: GroupMutationOptions = {},
) {
  const creation = useMutation('POST', '/groups', { refresh })
  const update = useMutation('PATCH', '/groups/:id', { refresh })
  const deletion = useMutation('DELETE', '/groups/:id', { refresh: [...refresh, ...refreshOnDelete] })

  const latest = useLatest({ entityType, creation, update, deletion })
  const operations = useMemo(
    () => ({
      createGroup: (name: string): Promise<Group> =>
        latest.current.creation.trigger({
          body: { entityType: latest.current.entityType, name: name.trim() },
        }),
      updateGroup: (id: string, updates: UpdateGroup): Promise<Group> =>
        latest.current.update.trigger({
          params: { id },
          body: updates.name === undefined ? updates : { ...updates, name: updates.name.trim() },
        }),
      async deleteGroup(id: string): Promise<void> {
        await latest.current.deletion.trigger({ params: { id } })
      },
    }),
    [latest],
  )
  return {
    ...operations,
    isCreating: creation.isLoading,
    isUpdating: update.isLoading,
    isDeleting: deletion.isLoading,
    createError: creation.error,
    updateError: update.error,
    deleteError: deletion.error,
  }
}

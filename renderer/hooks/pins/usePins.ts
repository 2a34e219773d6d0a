import type { EntityType } from '@shared/data/entity'
import type { Pin } from '@shared/data/pin'
import { delay } from '@shared/utils/delay'
import { useCallback, useEffect, useMemo, useRef } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

import { useMutation, useQuery } from '../dataApi'
import { useLatest } from '../useLatest'

const logger = loggerService.withContext('usePins')

const NO_PINS: readonly Pin[] = Object.freeze([])
const RETRY_MS = 50
const PATIENCE = 40
const options = { refresh: ['/pins'] }

/** The pinned entities of one type, in the user's order, and functions that pin or unpin one. */
export function usePins(entityType: EntityType, { enabled = true }: { enabled?: boolean } = {}) {
  const query = useQuery('/pins', { query: { entityType }, enabled })
  const { trigger: create, isLoading: isCreating, error: createError } = useMutation('POST', '/pins', options)
  const {
    trigger: remove,
    isLoading: isRemoving,
    error: removeError,
  } = useMutation('DELETE', '/pins/:id', options)

  const { data, isLoading, isRefreshing, error: readError, refetch } = query
  const pins = useMemo(
    () => (enabled && data?.filter((pin) => pin.entityType === entityType)) || NO_PINS,
    [enabled, data, entityType],
  )
  const pinnedIds = useMemo(() => pins.map(({ entityId }) => entityId), [pins])
  const isMutating = isCreating || isRemoving

  useEffect(() => {
    if (enabled && readError) logger.error('Failed to read pins', { error: readError, entityType })
  }, [enabled, readError, entityType])

  const latest = useLatest({ enabled, isLoading, isRefreshing, isMutating, pins })
  const isToggling = useRef(false)
  /**
   * Pins or unpins an entity. Resolves to false without a change while the list is loading or another change is
   * running: a row that already shows the change must revert it then.
   */
  const togglePin = useCallback(
    async (entityId: string): Promise<boolean> => {
      const { pins: current, ...state } = latest.current
      const gate = { ...state, isToggling: isToggling.current }
      if (!gate.enabled || gate.isLoading || gate.isRefreshing || gate.isMutating || gate.isToggling) {
        logger.debug('togglePin gated', { entityType, entityId, ...gate })
        return false
      }
      isToggling.current = true
      try {
        const pin = current.find((candidate) => candidate.entityId === entityId)
        if (pin) await remove({ params: { id: pin.id } })
        else await create({ body: { entityType, entityId } })
        return true
      } finally {
        isToggling.current = false
      }
    },
    [latest, entityType, create, remove],
  )

  /** Like `togglePin`, but tries again for a while, for lists in which pins are set faster than they are stored. */
  const togglePinSoon = useCallback(
    async (entityId: string): Promise<boolean> => {
      for (let attempt = 0; attempt < PATIENCE; attempt += 1) {
        if (await togglePin(entityId)) return true
        await delay(RETRY_MS)
      }
      return false
    },
    [togglePin],
  )

  return {
    isLoading,
    isRefreshing,
    isMutating,
    error: readError ?? createError ?? removeError,
    pinnedIds,
    refetch,
    togglePin,
    togglePinSoon,
  }
}

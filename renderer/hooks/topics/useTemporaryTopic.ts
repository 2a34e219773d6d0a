import { useCallback, useEffect, useRef, useState } from 'react'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useTemporaryTopic')

const TEMPORARY_TOPIC_NAME_MAX_LENGTH = 30

interface TemporaryTopicOptions {
  /** null is for a topic without an assistant. */
  assistantId?: string | null
  /** Default: as soon as `assistantId` is given. */
  enabled?: boolean
}

/**
 * A topic that exists only while the component is shown, until `persist` makes it an ordinary one. For views in
 * which a conversation may begin, and mostly doesn't.
 */
export function useTemporaryTopic({
  assistantId,
  enabled = assistantId !== undefined,
}: TemporaryTopicOptions = {}) {
  const [epoch, setEpoch] = useState(0)
  const [topicId, setTopicId] = useState<string | null>(null)
  /** The temporary topic that has to be deleted when the component unmounts. */
  const lease = useRef<string | null>(null)
  const cycle = [enabled, assistantId, epoch].join()
  const persistedCycle = useRef<string | null>(null)

  useEffect(() => {
    // The effect runs again when a hidden tab is shown, and must keep a topic that was persisted.
    if (cycle === persistedCycle.current) return
    persistedCycle.current = null
    setTopicId(null)
    if (!enabled) return
    let isCancelled = false
    const lend = async () => {
      try {
        const body = assistantId ? { assistantId } : {}
        const { id } = await dataApiService.post('/temporary/topics', { body })
        if (isCancelled) return void release(id, 'Failed to cleanup racing temporary topic')
        lease.current = id
        setTopicId(id)
        logger.debug('Leased temporary topic', { topicId: id, assistantId, epoch })
      } catch (error) {
        logger.error('Failed to create temporary topic', error)
      }
    }
    void lend()
    return () => {
      isCancelled = true
      if (!lease.current) return
      void release(lease.current, 'Failed to release temporary topic on unmount')
      lease.current = null
      setTopicId(null)
    }
  }, [enabled, assistantId, epoch, cycle])

  const reset = useCallback(() => setEpoch((current) => current + 1), [])

  const persist = useCallback(
    async (initialName = '') => {
      const id = lease.current
      if (!id) return
      await dataApiService.post('/temporary/topics/:id/persist', { params: { id } })
      if (lease.current === id) lease.current = null
      persistedCycle.current = cycle
      logger.debug('Persisted temporary topic', { topicId: id })
      const name = cutText(initialName.trim())
      if (!name) return
      try {
        // Marked as not chosen by the user, so that the topic may still be renamed automatically.
        const body = { name, isNameManuallyEdited: false }
        await dataApiService.patch('/topics/:topicId', { params: { topicId: id }, body })
      } catch (error) {
        logger.warn('Failed to seed placeholder topic name', error)
      }
    },
    [cycle],
  )

  return { topicId, ready: topicId !== null, reset, persist }
}

async function release(id: string, complaint: string): Promise<void> {
  try {
    await dataApiService.delete('/temporary/topics/:id', { params: { id } })
  } catch (error) {
    logger.warn(complaint, error)
  }
}

/** Shortens a text without cutting an emoji in half. */
const cutText = (text: string): string =>
  text.slice(0, TEMPORARY_TOPIC_NAME_MAX_LENGTH).replace(/[\uD800-\uDBFF]$/, '')

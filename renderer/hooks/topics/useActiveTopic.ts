import { useCallback, useEffect, useMemo, useRef, useState } from 'react'

import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'

import { useLatest } from '../useLatest'
import { mapApiTopicToRendererTopic, type RendererTopic } from './rendererTopic'
import { useTopicById } from './useTopics'

interface ActiveTopicOptions {
  initialTopic?: RendererTopic
  /** The caller owns it, for instance in its route. */
  activeTopicId: string | null | undefined
  setActiveTopicId: (topicId: string | null) => void
  /** A view that must not choose, as a tab in the background. */
  passive?: boolean
}

/** The topic that a view shows: the stored one, or until it has come the one that the view was given. */
export function useActiveTopic({
  initialTopic,
  activeTopicId,
  setActiveTopicId,
  passive = false,
}: ActiveTopicOptions) {
  const [chosenTopic, setChosenTopic] = useState<RendererTopic | null>(null)
  const pendingTopic = chosenTopic ?? initialTopic ?? null
  const { topic: stored, isLoading, error } = useTopicById(passive ? null : activeTopicId)
  const storedTopic = useMemo(() => stored && mapApiTopicToRendererTopic(stored), [stored])
  const setId = useLatest(setActiveTopicId)

  const isStored = !passive && storedTopic !== undefined && storedTopic.id === activeTopicId
  const isPending = !passive && !isStored && (!activeTopicId || pendingTopic?.id === activeTopicId)
  const activeTopic = isStored ? storedTopic : isPending ? pendingTopic : null

  const initialId = passive ? undefined : initialTopic?.id
  const hasTakenInitial = useRef(false)
  useEffect(() => {
    if (initialId === undefined || hasTakenInitial.current) return
    hasTakenInitial.current = true
    if (initialId !== activeTopicId) setId.current(initialId)
  }, [initialId, activeTopicId, setId])

  useEffect(() => {
    if (activeTopic) void EventEmitter.emit(EVENT_NAMES.CHANGE_TOPIC, activeTopic)
  }, [activeTopic])

  const setActiveTopic = useCallback(
    (topic: RendererTopic) => {
      setChosenTopic(topic)
      if (!passive) setId.current(topic.id)
    },
    [passive, setId],
  )
  const clearActiveTopic = useCallback(() => {
    setChosenTopic(null)
    if (!passive) setId.current(null)
  }, [passive, setId])

  return {
    activeTopic,
    setActiveTopic,
    clearActiveTopic,
    isLoading: !activeTopic && isLoading,
    error,
    topicSource: isStored ? ('query' as const) : activeTopic ? ('pending' as const) : ('none' as const),
  }
}

import type { Topic } from '@shared/data/topic'
import { useEffect, useEffectEvent } from 'react'

/** Ctrl+Page Up and Ctrl+Page Down go through the topics, as through the tabs of a browser. */
export function useTopicKeys(
  topics: readonly Topic[],
  activeId: string | undefined,
  onOpen: (topicId: string) => void,
): void {
  const walk = useEffectEvent((event: KeyboardEvent) => {
    const step = { PageDown: 1, PageUp: -1 }[event.key]
    if (!step || !event.ctrlKey) return
    const next = topics[topics.findIndex(({ id }) => id === activeId) + step]
    event.preventDefault()
    if (next) onOpen(next.id)
  })
  useEffect(() => {
    const handle = (event: KeyboardEvent) => walk(event)
    window.addEventListener('keydown', handle)
    return () => window.removeEventListener('keydown', handle)
  }, [])
}

import { useEffect, useEffectEvent, useRef } from 'react'

/**
 * Asks once about each thing that a link has brought; `requestId` names it in the page's address. The question has to lie
 * over the whole window, since another link may lead elsewhere before it is answered. `onAnswered` takes the id out of
 * the address, and hears what came of it.
 */
export function useLinkQuestion<Answer>(
  requestId: string | undefined,
  ask: (requestId: string) => Promise<Answer>,
  onAnswered: (answer: Answer) => void,
): void {
  // Effects run again when the tab is shown again.
  const asked = useRef(new Set<string>())
  const shown = useRef<string>(undefined)
  const begin = useEffectEvent(async (id: string) => {
    const answer = await ask(id)
    if (shown.current === id) onAnswered(answer)
  })
  useEffect(() => {
    shown.current = requestId
    if (requestId && !asked.current.has(requestId)) {
      asked.current.add(requestId)
      void begin(requestId)
    }
    return () => (shown.current = undefined)
  }, [requestId])
}

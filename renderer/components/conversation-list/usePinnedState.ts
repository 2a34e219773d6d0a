import { useCallback, useMemo, useRef, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

interface PinnedStateOptions {
  /** As they are stored, in their order. */
  pinnedIds: readonly string[]
  /** False says that nothing was done. */
  onTogglePin: (id: string) => Promise<boolean | void> | boolean | void
  disabled?: boolean
}

type Chosen = ReadonlyMap<string, boolean>

/** Pins that show at once, and go back when they could not be stored. */
export function useResourceListPinnedState({
  pinnedIds: given,
  onTogglePin,
  disabled = false,
}: PinnedStateOptions) {
  // By content: callers may make the list anew with every draw.
  const key = given.join('\0')
  const pinnedIds = useMemo(() => (key ? key.split('\0') : []), [key])
  const stored = useMemo(() => new Set(pinnedIds), [pinnedIds])
  const [chosen, setChosen] = useState<Chosen>(() => new Map())
  const [togglingIds, setTogglingIds] = useState<ReadonlySet<string>>(() => new Set())

  // What the store has confirmed needs no memory any more.
  const [confirmedWith, setConfirmedWith] = useState(stored)
  if (confirmedWith !== stored) {
    setConfirmedWith(stored)
    const open = [...chosen].filter(([id, isPinned]) => stored.has(id) !== isPinned)
    if (open.length !== chosen.size) setChosen(new Map(open))
  }

  const effectiveIds = useMemo(() => {
    if (!chosen.size) return pinnedIds
    const added = [...chosen].filter(([id, isPinned]) => isPinned && !stored.has(id)).map(([id]) => id)
    return [...pinnedIds.filter((id) => chosen.get(id) !== false), ...added]
  }, [pinnedIds, chosen, stored])

  const isPinned = useCallback((id: string) => chosen.get(id) ?? stored.has(id), [chosen, stored])
  const latest = useLatest({ isPinned, stored, onTogglePin, disabled })
  const inFlight = useRef(new Set<string>())

  const togglePinned = useCallback(
    async (id: string): Promise<void> => {
      const { isPinned: wasPinned, onTogglePin: toggle, disabled: isOff } = latest.current
      if (isOff || inFlight.current.has(id)) return
      inFlight.current.add(id)
      setTogglingIds(new Set(inFlight.current))
      const wanted = !wasPinned(id)
      setChosen((current) => new Map(current).set(id, wanted))
      const goBack = () =>
        setChosen((current) => new Map([...current].filter(([candidate]) => candidate !== id)))
      try {
        const isDone = (await toggle(id)) !== false
        // Pinned and unpinned at once, the stored pins never change, and nothing else would forget the choice.
        if (!isDone || latest.current.stored.has(id) === wanted) goBack()
      } catch (error) {
        goBack()
        throw error
      } finally {
        inFlight.current.delete(id)
        setTogglingIds(new Set(inFlight.current))
      }
    },
    [latest],
  )
  return { pinnedIds: effectiveIds, isPinned, togglePinned, togglingIds }
}

import { useRouter } from '@tanstack/react-router'
import { useEffect, useEffectEvent } from 'react'

import { tellFailure } from '@renderer/services/tellFailure'

interface EntryOptions {
  /** The page shows no conversation. */
  isNowhere: boolean
  /** Answers the address of the conversation to go on with. */
  findEntry: () => Promise<string | null>
  onNone?: () => unknown
}

/** Leads a page that was opened without a conversation to the last one. */
export function useConversationEntry({ isNowhere, findEntry, onNone }: EntryOptions): void {
  const { history } = useRouter()
  const enter = useEffectEvent(async (isWanted: () => boolean) => {
    try {
      const url = await findEntry()
      if (!isWanted()) return
      if (url) history.replace(url)
      else await onNone?.()
    } catch (failure) {
      tellFailure(failure)
    }
  })
  useEffect(() => {
    if (!isNowhere) return
    // Who has chosen a conversation meanwhile is led there: the address knows before the page is drawn.
    const { href } = history.location
    let isShown = true
    void enter(() => isShown && history.location.href === href)
    return () => {
      isShown = false
    }
  }, [isNowhere, history])
}

import { useEffect } from 'react'

import { conversationRoutes } from '@renderer/shell/navigation/conversationRoute'
import { allTabs } from '@renderer/shell/tabs/tabList'
import { useTabActions } from '@renderer/shell/tabs/TabsProvider'

const LOCK = 'agent-session.shown.'

/** Lets other windows know that the session is in view here. */
export function useShownSession(sessionId: string): void {
  useEffect(() => {
    const end = new AbortController()
    const untilEnd = () =>
      new Promise<void>((resolve) => end.signal.addEventListener('abort', () => resolve()))
    void navigator.locks.request(`${LOCK}${sessionId}`, { mode: 'shared' }, untilEnd)
    return () => end.abort()
  }, [sessionId])
}

/** Answers the sessions that stand in a tab of this window or are in view in any. */
export function useOpenSessions(): () => Promise<ReadonlySet<string>> {
  const tabs = useTabActions()
  return async () => {
    const here = tabs ? allTabs(tabs.getList()) : []
    const { held = [] } = await navigator.locks.query()
    return new Set([
      ...here.flatMap(({ url }) => conversationRoutes.agents.keyFromUrl(url) ?? []),
      ...held.flatMap(({ name }) => (name?.startsWith(LOCK) ? name.slice(LOCK.length) : [])),
    ])
  }
}

import type { TabRecord } from '@shared/data/cache'
import { createMemoryHistory, createRouter, RouterProvider } from '@tanstack/react-router'
import { memo, useCallback, useEffect, useRef, useState } from 'react'

import { UnsavedInputContext } from '@renderer/components/kit'

import { RouteErrorFallback, RouteMissing } from './RouteErrorFallback'
import { getRouteTree } from './routeTree'
import { ShownContext } from './TabPage'
import { CurrentTabProvider, useTabActions } from './TabsProvider'

interface TabRouterProps {
  tab: TabRecord
  isActive: boolean
  /** Must stay the same function. */
  onUrlChange: (tabId: string, url: string) => void
}

/** The pages of one tab, with a history of its own. */
export const TabRouter = memo(function TabRouter({ tab, isActive, onUrlChange }: TabRouterProps) {
  const [router] = useState(() => createTabRouter(tab.url))
  // The address that the tab is known to have, and the ones that were reported and will come back with the tab:
  // taken for new, an old one would lead the router back, and the two could go to and fro for ever.
  const known = useRef(tab.url)
  const reported = useRef<string[]>([])

  useEffect(
    () =>
      router.subscribe('onResolved', ({ toLocation: { href } }) => {
        if (href === known.current) return
        known.current = href
        reported.current.push(href)
        onUrlChange(tab.id, href)
      }),
    [router, tab.id, onUrlChange],
  )
  useEffect(() => {
    const place = reported.current.indexOf(tab.url)
    if (place >= 0) {
      reported.current.splice(0, place + 1)
    } else if (tab.url !== known.current) {
      reported.current = []
      known.current = tab.url
      router.history.push(tab.url)
    }
  }, [router, tab.url])

  const tabs = useTabActions()
  const holdInput = useCallback(() => tabs!.holdInput(tab.id), [tabs, tab.id])

  return (
    <ShownContext value={isActive}>
      <CurrentTabProvider value={tab.id}>
        <UnsavedInputContext value={holdInput}>
          <RouterProvider router={router} />
        </UnsavedInputContext>
      </CurrentTabProvider>
    </ShownContext>
  )
})

function createTabRouter(url: string) {
  return createRouter({
    routeTree: getRouteTree(),
    history: createMemoryHistory({ initialEntries: [url] }),
    defaultErrorComponent: RouteErrorFallback,
    defaultNotFoundComponent: RouteMissing,
    // The router's own way would read "123" as a number.
    parseSearch: (search) => Object.fromEntries(new URLSearchParams(search)),
    stringifySearch: stringifyQuery,
  })
}

function stringifyQuery(search: Record<string, unknown>): string {
  const entries = Object.entries(search).filter(([, value]) => value !== undefined)
  const query = new URLSearchParams(entries.map(([key, value]) => [key, String(value)])).toString()
  return query && `?${query}`
}

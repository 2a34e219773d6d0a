import { useRouter, useRouterState } from '@tanstack/react-router'
import { useCallback, useMemo } from 'react'

import type { RouteSearch } from './routes'
import { useCurrentTabId, useTabActions } from './TabsProvider'

/** The query of the tab's address; `parse` must stay the same function. */
export function useRouteSearch<Search>(parse: (search: RouteSearch) => Search): Search {
  const search = useRouterState({ select: ({ location }) => location.search as RouteSearch })
  return useMemo(() => parse(search), [parse, search])
}

/** The path of the tab's address, without its query. */
export const useRoutePath = (): string => useRouterState({ select: ({ location }) => location.pathname })

/** Leads the tab to another address; with `replace` the way back leaves this one out. */
export function useTabNavigate(): (url: string, options?: { replace?: boolean }) => void {
  const { history } = useRouter()
  return useCallback((url, { replace = false } = {}) => history[replace ? 'replace' : 'push'](url), [history])
}

/** The same for the ways out of a form: asks first where something typed would be lost. */
export function useAskingNavigate(): (url: string) => void {
  const navigate = useTabNavigate()
  const tabs = useTabActions()
  const id = useCurrentTabId()
  return useCallback(
    (url) => {
      if (tabs && id) void tabs.mayDrop(id).then((mayGo) => mayGo && navigate(url))
      else navigate(url)
    },
    [navigate, tabs, id],
  )
}

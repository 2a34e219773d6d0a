import { useRouter, useRouterState } from '@tanstack/react-router'
import { useCallback, useMemo } from 'react'

import type { RouteSearch } from './routes'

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

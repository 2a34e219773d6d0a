import { expect, it } from 'vitest'

import manifest from '../../../resources/agents/zentri-assistant/product-manifest.json'

import { isNavigableRoute } from '@shared/navigation/navigableRoutes'

import { settingsPages } from '@renderer/pages/settings/settingsPages'

import { pages } from './pages'

it('has a page for every route that the assistant may link to', () => {
  const paths = [...pages, ...settingsPages].map(({ path }) => path as string)
  const leadsNowhere = (route: string) => !paths.includes(route) || !isNavigableRoute(route)
  expect(manifest.routes.all.filter(leadsNowhere)).toEqual([])
  expect(Object.keys(manifest.routes.purposes).toSorted()).toEqual(
    manifest.routes.all.filter((route) => route !== '/settings').toSorted(),
  )
})

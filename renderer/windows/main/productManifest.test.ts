import { expect, it } from 'vitest'

import manifest from '../../../resources/agents/zentri-assistant/product-manifest.json'

import { isNavigableRoute } from '@shared/navigation/navigableRoutes'

import { settingsPages } from '@renderer/pages/settings/settingsPages'

import { pages } from './pages'

it('lets the assistant link to every page that may be linked to, and to no other', () => {
  const paths = [...pages, ...settingsPages].map(({ path }) => path as string)
  expect(manifest.routes.all).toEqual(paths.filter(isNavigableRoute).toSorted())
  expect(Object.keys(manifest.routes.purposes)).toEqual(
    manifest.routes.all.filter((route) => route !== '/settings'),
  )
})

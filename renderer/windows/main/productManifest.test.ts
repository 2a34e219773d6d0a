import { expect, it } from 'vitest'

import manifest from '../../../resources/agents/zentri-assistant/product-manifest.json'

import { settingsPages } from '@renderer/pages/settings/settingsPages'

import { pages } from './pages'

it('has a page for every route that the assistant may link to', () => {
  const paths = [...pages, ...settingsPages].map(({ path }) => path as string)
  expect(manifest.routes.all.filter((route) => !paths.includes(route))).toEqual([])
  expect(Object.keys(manifest.routes.purposes).toSorted()).toEqual(
    manifest.routes.all.filter((route) => route !== '/settings').toSorted(),
  )
})

import type { SidebarFavorite } from '@shared/data/preference'
import { expect, it } from 'vitest'

import {
  getOrderedLaunchpadApps,
  getSidebarFavoriteItems,
  reorderLaunchpadApps,
  reorderSidebarFavorites,
  setSidebarAppPinned,
  toggleSidebarMiniApp,
} from './favorites'
import { SIDEBAR_FAVORITE_ORDER } from './sidebarApps'

/** "app:notes" and the like; "widget" and "moon" belong to a later version. */
const parse = (text: string) =>
  text.split(' ').map((entry) => {
    const [type, id] = entry.split(':')
    return { type, id } as SidebarFavorite
  })
const format = (items: SidebarFavorite[]) => items.map(({ type, id }) => `${type}:${id}`).join(' ')

const stored = parse('app:assistants widget:clock app:notes app:notes mini_app:a app:moon')

it('changes what it understands and keeps the rest in its place', () => {
  expect(format(getSidebarFavoriteItems(stored))).toBe('app:assistants app:notes mini_app:a')
  expect(format(setSidebarAppPinned(stored, 'notes', false))).toBe(
    'app:assistants widget:clock mini_app:a app:moon',
  )
  expect(format(toggleSidebarMiniApp(stored, 'a'))).toBe('app:assistants widget:clock app:notes app:moon')
  expect(format(toggleSidebarMiniApp(stored, 'b'))).toBe(
    'app:assistants widget:clock app:notes mini_app:a app:moon mini_app:b',
  )
  expect(format(reorderSidebarFavorites(stored, parse('mini_app:a app:files')))).toBe(
    'mini_app:a widget:clock app:assistants app:notes app:moon',
  )
})

it('pins once and never unpins what must stay', () => {
  const items = parse('app:assistants app:notes')
  expect(setSidebarAppPinned(items, 'notes', true)).toEqual(items)
  expect(setSidebarAppPinned(items, 'assistants', false)).toEqual(items)
  expect(format(setSidebarAppPinned(null, 'files', true))).toBe('app:files')
})

it('shows every app in the launchpad once', () => {
  expect(getOrderedLaunchpadApps(undefined)).toEqual(SIDEBAR_FAVORITE_ORDER)
  const order = reorderLaunchpadApps(['notes', 'moon', 'notes'], ['files', 'moon', 'notes'])
  expect(order.slice(0, 3)).toEqual(['files', 'notes', 'assistants'])
  expect(order).toHaveLength(SIDEBAR_FAVORITE_ORDER.length)
})

import { type AnyRoute, createRootRoute, createRoute } from '@tanstack/react-router'

import { listPages, type PageRow } from './pages'
import { TabPage } from './TabPage'

let tree: { pages: readonly PageRow[]; root: AnyRoute } | undefined

/** One tree for the routers of all tabs. A page stays while addresses below its own change. */
export function getRouteTree(): AnyRoute {
  const pages = listPages()
  if (tree?.pages === pages) return tree.root
  const root = createRootRoute({ component: TabPage })
  const routes = pages.map(({ path, page }) => {
    const route = createRoute({ getParentRoute: () => root, path, component: page })
    return route.addChildren(
      ['/', '$'].map((below) => createRoute({ getParentRoute: () => route, path: below })),
    )
  })
  tree = { pages, root: root.addChildren(routes) }
  return tree.root
}

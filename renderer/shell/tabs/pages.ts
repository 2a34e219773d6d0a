import type { RouteComponent } from '@tanstack/react-router'
import type { LucideIcon } from 'lucide-react'

/** One page of the application. `renderer/windows/main/pages.ts` lists them all. */
export interface PageRow {
  /** Every address below it belongs to the page, too. */
  path: `/${string}`
  titleKey: string
  icon: LucideIcon
  /** Several tabs may show it, each something else; absent: a tab that shows the page goes to the new address. */
  isRepeatable?: boolean
  /** Its tabs are named by what they show. */
  isPageTitled?: boolean
  /** Shows nothing by itself, so search doesn't offer it. */
  isOnlyOpenedByOthers?: boolean
  /** What lies below the page and is found by its own name. */
  places?: readonly { path: string; titleKey: string }[]
  /** Loads when the page is first shown. */
  page: RouteComponent
}

let rows: readonly PageRow[] = []

/** Tells the shell of a window which pages there are. */
export function definePages(pages: readonly PageRow[]): readonly PageRow[] {
  rows = pages
  return pages
}

export const listPages = (): readonly PageRow[] => rows

/** The page that an address belongs to. */
export function findPage(url: string): PageRow | undefined {
  const path = pathOf(url)
  return rows.find((row) => path === row.path || path.startsWith(`${row.path}/`))
}

/** Without query and fragment, escaped as in an address. */
export const pathOf = (url: string): string => new URL(url, 'http://page').pathname

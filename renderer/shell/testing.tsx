import type { ComponentType } from 'react'

import { renderUi } from '@renderer/components/kit/testing'

import { definePages, type PageRow } from './tabs/pages'
import { TabContents } from './tabs/TabContents'
import { WindowShell } from './window/WindowShell'

interface TabOptions {
  url?: string
  row?: Partial<PageRow>
}

/** Draws a page as a tab of its own does, for tests of pages. */
export function renderPage(page: ComponentType, { url = '/app/page', row }: TabOptions = {}) {
  const { pathname } = new URL(url, 'http://page')
  const path = pathname as PageRow['path']
  definePages([{ path, titleKey: 'title.apps', icon: () => null, page, ...row } as PageRow])
  const tab = { id: 'tested', type: 'route', url, title: 'Tested' } as const
  return renderUi(
    <WindowShell tabs={{ initialDefaultTab: tab, includePinnedTabs: false }}>
      <div className="flex h-[600px]">
        <TabContents />
      </div>
    </WindowShell>,
  )
}
